/*
 * Has a model read import materials into facts, then has it look for facts that contradict each
 * other. `extractFacts` checks the budget once, then works through the batches one at a time.
 * `checkConflicts` compares facts slice by slice within a product group. A failed model call
 * doesn't end either loop: the material lands in `incomplete`, or the facts in `unchecked`, so the
 * caller can tell what was not covered.
 */
import { KnowledgeError } from "@plenvaro/knowledge";
import {
  conflictPrompt,
  conflictSlices,
  dedupeFacts,
  extractBatches,
  type ExtractionBatch,
  extractionPrompt,
  groupByProduct,
  type ImportConflict,
  type ImportMaterial,
  listIn,
  parseConflicts,
  parseFacts,
  type SourcedFact,
  splitBatch,
} from "@plenvaro/knowledge/imports";
import { type JobRun, reasonOf } from "./jobs.ts";
import type { StagingModel } from "./staging-model.ts";

export interface Extraction {
  facts: SourcedFact[];
  /** With the reason. What they did yield is among the facts. */
  incomplete: Map<ImportMaterial, string>;
}

export interface ConflictCheck {
  conflicts: (Omit<ImportConflict, "ids"> & { facts: SourcedFact[] })[];
  /** The model gave no judgement of these. */
  unchecked: Set<SourcedFact>;
}

const FACT_TOKENS = 8000;
/**
 * Used for the cost estimate, while `FACT_TOKENS` caps what one reply may really take.
 */
const USUAL_FACT_TOKENS = 1500;
const CONFLICT_TOKENS = 2000;

export async function extractFacts(
  model: StagingModel,
  materials: readonly ImportMaterial[],
  run: JobRun,
): Promise<Extraction> {
  const batches = materials.flatMap((material) => extractBatches(material));
  // Stands outside the per-batch `catch`, so a refusal ends the extraction before the first model
  // call.
  assertAffordable(model, batches);
  const { facts, incomplete }: Extraction = { facts: [], incomplete: new Map() };

  /** A reply that was cut off had too much to say, so the batch is asked for again in halves. */
  async function extract(batch: ExtractionBatch): Promise<void> {
    const { material } = batch;
    const reply = await complete(model, extractionPrompt(batch), FACT_TOKENS, run);
    const isWhole = listIn(reply, "facts") !== undefined;
    const halves = isWhole ? undefined : splitBatch(batch);
    for (const half of halves ?? []) await extract(half);
    // The cut-off reply is thrown away here, since the halves cover the same text again. Only a
    // batch that can't be split keeps its partial facts, and its material is then marked
    // incomplete.
    if (halves) return;
    facts.push(...parseFacts(reply).map((fact) => ({ ...fact, material })));
    if (!isWhole) incomplete.set(material, "模型的回答不完整");
  }

  for (const [done, batch] of batches.entries()) {
    run.step("extract", { done, total: batches.length });
    // Facts from earlier batches or a finished half stay. If the first half fails, the second is
    // not tried. A material has one reason, so a later failure replaces an earlier one.
    await extract(batch).catch((error: unknown) => incomplete.set(batch.material, reasonOf(error)));
  }
  return { facts: dedupeFacts(facts), incomplete };
}

export async function checkConflicts(
  model: StagingModel,
  facts: readonly SourcedFact[],
  run: JobRun,
): Promise<ConflictCheck> {
  // A slice of one fact has nothing to contradict, so it costs no call and doesn't count as
  // unchecked.
  const slices = groupByProduct(facts)
    .flatMap((group) => conflictSlices(group))
    .filter((slice) => slice.length > 1);
  const check: ConflictCheck = { conflicts: [], unchecked: new Set() };
  for (const [done, slice] of slices.entries()) {
    run.step("conflict", { done, total: slices.length });
    const reply = await complete(model, conflictPrompt(slice), CONFLICT_TOKENS, run).catch(() => undefined);
    if (reply === undefined) for (const fact of slice) check.unchecked.add(fact);
    // The ids start at 1: a slice of three facts accepts 1, 2 and 3, and id 2 stands for
    // `slice[1]`.
    for (const { ids, ...conflict } of parseConflicts(reply ?? "", new Set(slice.keys().map((index) => index + 1)))) {
      check.conflicts.push({ ...conflict, facts: ids.flatMap((id) => slice[id - 1] ?? []) });
    }
  }
  return check;
}

/** Better not to begin than to use up the budget of the brand's agents on half a document. */
function assertAffordable(model: StagingModel, batches: readonly ExtractionBatch[]): void {
  const budget = model.budget();
  if (!budget) return;
  const chars = batches.reduce((sum, { text }) => sum + text.length, 0);
  // Takes the average batch length, and counts an unknown price as 0. With 900 used and a cap of
  // 1000, a cost of 100 passes and 101 is refused.
  const cost = model.estimate(batches.length, chars / batches.length, USUAL_FACT_TOKENS) ?? 0;
  if (budget.frozen || budget.used + cost > budget.cap) {
    throw new KnowledgeError("conflict", "模型的预算不够读完这些资料。调高预算或者少给几份，再重试这一批。");
  }
}

function complete(model: StagingModel, prompt: string, max_output_tokens: number, { batch, signal }: JobRun) {
  return model.complete(prompt, { run_id: batch.job_id, max_output_tokens, signal });
}
