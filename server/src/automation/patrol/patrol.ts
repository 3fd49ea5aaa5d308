/*
 * Runs one patrol for a brand: it collects findings, drops those already reported in the same
 * state, asks a model for a cause and some advice, and raises one card for the owner. The seen log
 * is written last, so a patrol that fails on the way reports the same things next time. The model
 * is optional, and without its answer the report carries default notes.
 */
import { createHash, randomUUID } from "node:crypto";
import { EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import type { Brand, BrandAnchor } from "../../assembly/brand.ts";
import { models } from "../../models/feature.ts";
import { recorder } from "../../runs/recorder/feature.ts";
import { addressedToHolder } from "../../schedule/index.ts";
import type { AutomationHost } from "../automation-task.ts";
import { factOf, seenKeyOf, type Finding } from "./findings.ts";
import { NOTES_PROMPT, parseModel, renderMarkdown } from "./report.ts";
import { pauseFailing, staleMatters, troubledRuns, waitingCards } from "./rounds.ts";
import type { SeenLog } from "./seen-log.ts";

/**
 * The candidates include findings that were reported before or left out of the card. Without a
 * card there is no card id.
 */
export interface PatrolResult {
  candidates: Finding[];
  /** Task ids. */
  paused: string[];
  card_id?: string;
}

const MOST_LISTED = 10;
/** The brand's other tasks wait for this job. */
const MODEL_TIMEOUT_MS = 30_000;

/** Looks for what quietly went wrong, and tells the brand's owner what is new. What it omits comes up the next time. */
export async function runPatrol(host: AutomationHost, seen: SeenLog, signal: AbortSignal): Promise<PatrolResult> {
  const { brand } = host;
  const { store: harness } = await brand.use(recorder);
  // Comes before the check for a reader, so failing automations are paused even when nobody can
  // receive the report.
  const { findings, paused } = await pauseFailing(host, harness);
  const reader = brand.anchor();
  if (!reader) return { candidates: findings, paused };
  const at = brand.clock.now();
  const { person_id } = reader;
  const candidates = [
    ...findings,
    ...troubledRuns(harness, at),
    ...waitingCards(host, person_id),
    ...staleMatters(host, person_id),
  ];
  const fresh = candidates.filter((finding) => {
    const { key, sig } = seenKeyOf(finding);
    // A finding passes if it has no entry or its state has changed since the entry was written.
    return seen.get(key)?.sig !== sig;
  });
  // Without news, neither the model nor a card is needed.
  if (fresh.length === 0) return { candidates, paused };

  // Of 14 new findings, 10 are listed and 4 are merely counted. Those 4 are not marked as seen, so
  // they return next time.
  const listed = fresh.slice(0, MOST_LISTED);
  const notes = parseModel(await askForNotes(brand, reader, listed, signal), listed);
  // A cancelled model call looks like a missing answer, because its error is caught. This check
  // stops a cancelled patrol from sending a report with default notes.
  signal.throwIfAborted();
  const markdown = renderMarkdown(listed, notes, fresh.length - listed.length, candidates.length - fresh.length);
  const card_id = await raiseReport(brand, reader, listed, markdown);
  // Must follow the card. Marked earlier, the findings would be lost to the reader if the card
  // failed.
  host.file.transaction(() => {
    for (const { key, sig } of listed.map(seenKeyOf)) seen.set(key, { at, sig });
  });
  return { candidates, paused, card_id };
}

async function askForNotes(brand: Brand, { assignment }: BrandAnchor, findings: Finding[], signal: AbortSignal) {
  const complete = (await brand.use(models)).modelFunction();
  // The numbering starts at 1, and parseModel relies on it to match notes to findings.
  const facts = findings.map((finding, index) => `${index + 1}. ${factOf(finding)}`).join("\n");
  const { id: assignment_id, role_id } = assignment;
  const answer = await complete?.({
    messages: [
      { role: "system", content: NOTES_PROMPT },
      { role: "user", content: EXTERNAL_FENCE.fencePayload(facts) },
    ],
    meta: { workspace_id: brand.id, assignment_id, role_id, run_id: `patrol_${randomUUID()}`, purpose: "judge" },
    signal: AbortSignal.any([signal, AbortSignal.timeout(MODEL_TIMEOUT_MS)]),
    // A broken model is often the very thing to report: the findings then keep their default notes.
  }).catch(() => undefined);
  return answer?.text;
}

/** Its key comes from the findings, so a patrol that a crash repeats raises no second card. */
async function raiseReport(brand: Brand, reader: BrandAnchor, listed: Finding[], markdown: string): Promise<string> {
  // The hash covers keys and signatures, so the same findings in a changed state make a different
  // report.
  const id = createHash("sha256")
    .update(JSON.stringify(listed.map(seenKeyOf)))
    .digest("hex");
  const card = await brand.cards.propose({
    ...addressedToHolder(reader.person_id),
    kind: "system_alert",
    role_id: reader.assignment.role_id,
    subject: { object: { type: "patrol_report", id } },
    dedupe_key: `${brand.id}:patrol:${id}`,
    title: `巡检发现 ${listed.length} 件事值得看一眼`,
    summary: listed.slice(0, 1).map(factOf).join(),
    payload: { form: "patrol_report", markdown },
    proposer: { kind: "system", id: "patrol" },
  });
  // Throwing here keeps the findings out of the seen log.
  if (card.state === "blocked") throw new Error("巡检报告没过预检，发不出去");
  return card.id;
}
