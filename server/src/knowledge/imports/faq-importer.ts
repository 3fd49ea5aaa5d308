/*
 * Turns an uploaded question-and-answer sheet into knowledge cards, as a background job that ends
 * in one sentence. Sheets whose columns the rules recognise are imported at once, while a model's
 * reading goes to the uploader on a mapping card and comes back through `schedule` as `approved`.
 * Rows are planned against the stored FAQ cards, new and changed ones are proposed, and the cards
 * are then adopted or put to the approver. The job's `run` is handed down all the way: its batch
 * collects ids and counts, and its `step` reports progress and breaks off when the server stops.
 */
import { setImmediate } from "node:timers/promises";
import type { Actor } from "@plenvaro/contracts";
import { type FactCard, KnowledgeError, type KnowledgeSource, type SalesStage } from "@plenvaro/knowledge";
import { type SheetFormat, sheetFormatOf, type SheetGrid } from "@plenvaro/knowledge/files";
import {
  analyseSheets,
  createAdopter,
  editedSheets,
  existingFaqOf,
  FAQ_SUBJECT_TYPE,
  type FaqAnalysis,
  faqCard,
  type FaqRow,
  type ImportBatch,
  parseStages,
  planFaqImport,
  rowsOf,
  sheetCuts,
  stagesPrompt,
} from "@plenvaro/knowledge/imports";
import { readSheets } from "../../attachments/index.ts";
import { askPerson, batchCard, mappingCard } from "./import-cards.ts";
import { deciderOfImports, type ImportContext, ownerOfImports } from "./import-context.ts";
import type { JobRun, LearnJob } from "./jobs.ts";
import { knowledgeSourceFile } from "./uploads.ts";

export interface FaqImporter {
  /** Nothing for a file that is no sheet. `approved`: the mapping card's payload, as its person left it. */
  schedule(actor: Actor, source: KnowledgeSource, approved?: unknown): LearnJob | undefined;
}

interface Upload {
  actor: Actor;
  source: KnowledgeSource;
  filename: string;
  run: JobRun;
}

/** Between two transactions the server answers others. */
const ROWS_AT_ONCE = 50;
const JUDGED_AT_ONCE = 100;
/**
 * With 100 rows a prompt this means ten calls for stages at most, and rows past it are imported
 * without one. Keep it a multiple of `JUDGED_AT_ONCE`, since slices are cut by that size alone.
 */
const MOST_JUDGED_ROWS = 1000;
const ANSWER_TOKENS = 2000;

export function createFaqImporter(context: ImportContext): FaqImporter {
  const { brand, knowledge, jobs } = context;
  const adopt = createAdopter(knowledge);
  // One after the other: two that planned against the same cards would both add a question.
  let last: Promise<unknown> = Promise.resolve();

  /** What the rules found stands without a model, so a failure is no answer. */
  async function ask(prompt: string, { batch, signal }: JobRun): Promise<string | undefined> {
    const options = { run_id: batch.job_id, max_output_tokens: ANSWER_TOKENS, signal };
    return (await context.model())?.complete(prompt, options).catch(() => undefined);
  }

  async function importSheets(upload: Upload, format: SheetFormat, approved: unknown): Promise<string> {
    const { actor, source, filename, run } = upload;
    run.step("read", { done: 0, total: 1 }, `《${filename}》`);
    const file = await knowledgeSourceFile(source, brand);
    if (!file) throw new KnowledgeError("not_found", `知识库里没找到这份文件：${filename}`);
    const grids = await readSheets({ format, bytes: file.bytes }, run.signal);
    run.batch.unreadable = sheetCuts(filename, grids);

    // An approval already says how the sheets are to be read, so the model isn't asked again and
    // only the rules run.
    const { mappings = [] } =
      (await analyseSheets(grids, async (prompt) => (approved ? undefined : ask(prompt, run)))) ?? {};
    const guessed = mappings.filter(({ by }) => by === "model");
    // A file can go both ways: with two sheets read by rules and one by the model, two are
    // imported now and the third waits for its card.
    const sure = [...mappings.filter(({ by }) => by === "rules"), ...(approved ? confirmed(approved, grids) : [])];
    const told = sure.length > 0 ? [await importRows(upload, { grids, mappings: sure })] : [];
    if (guessed.length > 0) {
      await askPerson(brand, actor.person_id, mappingCard(actor, source.id, filename, guessed));
      told.push(`有 ${guessed.length} 张表的列是猜的，等你在卡上确认`);
    }
    if (told.length === 0) told.push(`《${filename}》里没有认出问答表`);
    run.batch.sources = [{ ref: `upload:${source.id}`, title: filename }];
    return `${[...told, ...run.batch.unreadable.map(({ reason }) => reason)].join("；")}。`;
  }

  async function importRows(upload: Upload, analysis: FaqAnalysis): Promise<string> {
    const { source, filename, run } = upload;
    const { rows, skipped } = rowsOf(analysis);
    // Waiting cards count as known too; with active ones alone, a second import before the
    // approval would propose the same questions again.
    const stored = knowledge.store.listUnchecked({ subject_type: FAQ_SUBJECT_TYPE, status: ["proposed", "active"] });
    const plan = planFaqImport(
      rows,
      stored.flatMap((card) => existingFaqOf(card) ?? []),
      filename,
    );
    const todo = [...plan.fresh.map((row) => ({ row, replaces: [] })), ...plan.changed];
    const cards = await propose(upload, todo);

    // Rows of this file that an import before left waiting, or was cut off over, go the same way.
    const unchanged = new Set(plan.same.map(({ stored: { id } }) => id));
    const waiting = stored.filter(
      ({ id, status, provenance }) => unchanged.has(id) && status === "proposed" && provenance[0]?.ref === source.ref,
    );
    const viaApprover = await admit(upload, [...waiting, ...cards]);

    // A question counts as removed only if its sheet was read whole. If a sheet 「Returns」 was cut
    // or not recognised, stored questions with ` › Returns › ` in their locator aren't reported.
    // Those that are reported keep their cards unchanged.
    const unread = analysis.grids.filter(
      ({ name, cut }) => cut || !analysis.mappings.some(({ sheet }) => sheet === name),
    );
    const removed = plan.removed.filter(
      ({ locator }) => !unread.some(({ name }) => locator?.includes(` › ${name} › `)),
    );
    run.batch.faq = {
      fresh: plan.fresh.length,
      changed: plan.changed.length,
      same: plan.same.length,
      duplicates: plan.duplicates,
      skipped,
      removed: removed.map(({ id, question }) => ({ id, question })),
    };
    // Comes last, so an import that fails on the way doesn't mark its source as synced. The number
    // counts unchanged rows too.
    knowledge.intake.markSynced(source.id, rows.length);
    return `《${filename}》${reportText(run.batch.faq)}${viaApprover ? "，等负责人批准后生效" : ""}`;
  }

  async function propose(upload: Upload, todo: { row: FaqRow; replaces: { id: string }[] }[]): Promise<FactCard[]> {
    const { actor, source, filename, run } = upload;
    const stages = await stagesOf(
      todo.map(({ row }) => row),
      run,
    );
    const owner = ownerOfImports(brand, actor);
    const origin = { owner, by: actor.person_id, at: brand.clock.now(), source_ref: source.ref, filename };
    const cards: FactCard[] = [];
    await inSteps(todo, run, ({ row, replaces }) => {
      // One card is pushed for each item, so `cards.length` is the index of the row in hand.
      // `stages` has the same order and gives undefined where it is shorter.
      const proposal = faqCard(row, origin, stages[cards.length]);
      const supersedes = replaces.length > 0 && { supersedes: replaces.map(({ id }) => id) };
      const card = knowledge.store.propose({ ...proposal, structured: { ...proposal.structured, ...supersedes } });
      cards.push(card);
      run.batch.card_ids.push(card.id);
    });
    return cards;
  }

  /** True where they wait for the approver. */
  async function admit({ actor, source, filename, run }: Upload, cards: readonly FactCard[]): Promise<boolean> {
    const decider = deciderOfImports(brand, actor);
    // Outside a company, or where the uploader is the approver, the cards are adopted without
    // asking. With no cards, nobody is asked either.
    const waits = decider !== actor.person_id && cards.length > 0;
    if (waits)
      await askPerson(
        brand,
        decider,
        batchCard(brand, run.batch, { name: `《${filename}》`, refs: [source.ref] }, cards),
      );
    else await inSteps(cards, run, ({ id }) => adopt(id, decider));
    return waits;
  }

  async function stagesOf(rows: readonly FaqRow[], run: JobRun): Promise<(SalesStage | undefined)[]> {
    const stages: (SalesStage | undefined)[] = [];
    const total = Math.min(rows.length, MOST_JUDGED_ROWS);
    for (let done = 0; done < total; done += JUDGED_AT_ONCE) {
      run.step("extract", { done, total });
      const texts = rows
        .slice(done, done + JUDGED_AT_ONCE)
        .map(({ question, answer }) => `Q: ${question}\nA: ${answer}`);
      const reply = await ask(stagesPrompt(texts), run);
      // Stops instead of skipping, as stages are matched to rows by position. If the second prompt
      // fails for 250 rows, the first 100 keep their stages and the rest have none; going on would
      // give row 201's stage to row 101.
      if (reply === undefined) break;
      stages.push(...parseStages(reply, texts.length));
    }
    return stages;
  }

  // Writes 120 items as 50, 50 and 20. `step` throws once the server is stopping, so a stop falls
  // between transactions and not inside one. What `write` returns is dropped, so it has to be
  // finished when it returns.
  async function inSteps<Item>(items: readonly Item[], run: JobRun, write: (item: Item) => unknown): Promise<void> {
    for (let done = 0; done < items.length; done += ROWS_AT_ONCE) {
      run.step("land", { done, total: items.length });
      knowledge.db.transaction(() => items.slice(done, done + ROWS_AT_ONCE).forEach((item) => write(item)));
      await setImmediate();
    }
  }

  return {
    schedule(actor, source, approved) {
      const format = sheetFormatOf(source);
      if (!format) return undefined;
      const { id: source_id, filename = source.ref } = source;
      const asked = { by: actor.person_id, on_own_words: true, source_id, requested_attachments: [filename] };
      return jobs.start({ ...asked, source: "faq" }, (run) => {
        // The job exists at once, but its work waits for the import before it. It has no activity
        // until then, so the notice about slow steps stays silent while it queues.
        const turn = last.then(() => importSheets({ actor, source, filename, run }, format, approved));
        // `allSettled` doesn't reject, so a failed import lets the next one start, while its own
        // job still sees the failure through `turn`.
        last = Promise.allSettled([turn]);
        return turn;
      });
    },
  };
}

function confirmed(approved: unknown, grids: readonly SheetGrid[]) {
  const mappings = editedSheets(approved, grids);
  if (!mappings)
    throw new KnowledgeError("invalid_input", "改过的列和这份表对不上：问题和答案要各占一列。重试这一批再改。");
  return mappings;
}

/**
 * The count of new questions is told even at 0, the others only above 0: 3 fresh and 1 changed
 * give 「新增 3 条问答，1 条答案变了」.
 */
function reportText({ fresh, changed, same, duplicates, skipped, removed }: NonNullable<ImportBatch["faq"]>): string {
  const others = [
    changed > 0 && `${changed} 条答案变了`,
    same > 0 && `${same} 条已经有了`,
    duplicates > 0 && `${duplicates} 行重复`,
    skipped > 0 && `${skipped} 行缺问题或答案，没有导入`,
    removed.length > 0 && `${removed.length} 条表里没有了，知识库里还留着`,
  ];
  return [`新增 ${fresh} 条问答`, ...others.filter(Boolean)].join("，");
}
