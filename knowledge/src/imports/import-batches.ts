import { jsonInAnswer, knowledgeBatchUnread } from "@plenvaro/contracts/text";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Knowledge } from "../create-knowledge.ts";
import type { SavedImage } from "./extraction/images.ts";
import { isLink } from "./links.ts";
import type { Unreadable } from "./material.ts";

/** What one import was asked for, and what came of it. It is first written when the import starts. */
export interface ImportBatch {
  job_id: string;
  at: string;
  /**
   * "faq": the rows of an uploaded sheet. "documents": facts that a model found. "support": what the brand's site and its
   * colleagues answer customers. "shadow": what colleagues answered better than the AI.
   */
  source: "faq" | "documents" | "support" | "shadow";
  state: "running" | "done" | "failed";
  /** For people: how it went. */
  summary?: string;
  /** The person for whom it ran. */
  by?: string;
  /** They asked for it themselves, so what it found may go into force. */
  on_own_words?: boolean;
  matter_id?: string;
  requested_urls: string[];
  requested_attachments: string[];
  sources: { ref: string; title: string }[];
  unreadable: Unreadable[];
  related: { url: string }[];
  card_ids: string[];
  /** Those that wait on a card of their own, since they contradict or resemble another. */
  held_ids: string[];
  images?: SavedImage[];
  /** The upload whose rows it took. */
  source_id?: string;
  faq?: FaqReport;
}

export interface FaqReport {
  fresh: number;
  changed: number;
  same: number;
  duplicates: number;
  skipped: number;
  /** No longer in the file. Their cards stay as they are. */
  removed: { id: string; question: string }[];
}

export interface ImportRequest {
  urls: string[];
  attachments?: string[];
  matter_id?: string;
}

export interface RetryChoice {
  batch_id?: string;
  matter_id?: string;
}

export type Retry<Job> =
  | { ok: true; job: Job; batch_id: string; urls: string[]; attachments: string[] }
  | { ok: false; reason: "no_batch" | "nothing_unread"; message: string };

export function emptyBatch(job_id: string, at: string, source: ImportBatch["source"]): ImportBatch {
  const lists = { sources: [], unreadable: [], related: [], card_ids: [], held_ids: [] };
  return { job_id, at, source, state: "running", requested_urls: [], requested_attachments: [], ...lists };
}

export function saveBatch(knowledge: Knowledge, batch: ImportBatch): void {
  knowledge.meta.set(batchKey(knowledge, batch.job_id), JSON.stringify(batch));
}

export function loadBatch(knowledge: Knowledge, job_id: string): ImportBatch | undefined {
  return batchIn(knowledge.meta.get(batchKey(knowledge, job_id)) ?? "");
}

/** Newest first. A damaged one is passed over. */
export function listBatches(knowledge: Knowledge): ImportBatch[] {
  return knowledge.meta
    .startingWith(batchKey(knowledge, ""))
    .flatMap(({ value }) => batchIn(value) ?? [])
    .sort((a, b) => Number(a.at < b.at) - Number(a.at > b.at));
}

export function knownImportLinks(knowledge: Knowledge): string[] {
  const ofBatches = listBatches(knowledge).flatMap(({ requested_urls, sources, unreadable, related }) => [
    ...requested_urls,
    ...[...sources, ...unreadable].map(({ ref }) => ref),
    ...related.map(({ url }) => url),
  ]);
  const refs = [...knowledge.intake.sources().map(({ ref }) => ref), ...ofBatches];
  return [...new Set(refs.map((ref) => ref.trim()).filter(isLink))];
}

export function pickRetryBatch(batches: readonly ImportBatch[], choice: RetryChoice): ImportBatch | undefined {
  const { batch_id, matter_id } = choice;
  if (batch_id !== undefined) return batches.find(({ job_id }) => job_id === batch_id);
  return batches.find((batch) => (matter_id === undefined || batch.matter_id === matter_id) && hasUnread(batch));
}

/** Starts a new import of what a batch didn't read. The old record stays as it is. */
export function retryUnread<Job>(
  knowledge: Knowledge,
  choice: RetryChoice,
  start: (request: ImportRequest, batch: ImportBatch) => Job,
): Retry<Job> {
  const batch = pickRetryBatch(listBatches(knowledge), choice);
  if (!batch) {
    const message =
      choice.batch_id === undefined
        ? "这个对话里没有导入过、还没读成的资料记录。"
        : "没有这一批导入记录（可能是在别的岗位导的）。";
    return { ok: false, reason: "no_batch", message };
  }
  if (!hasUnread(batch))
    return { ok: false, reason: "nothing_unread", message: "这一批要读的都读到了，没有要重读的。" };
  const unread = knowledgeBatchUnread(batch);
  const job = start({ ...unread, matter_id: choice.matter_id ?? batch.matter_id }, batch);
  return { ok: true, job, batch_id: batch.job_id, ...unread };
}

export function batchSummary(
  input: { from: string } & Record<"adopted" | "commitments" | "pending" | "conflicts" | "unreadable", number>,
): string {
  const { from, adopted, commitments, pending, conflicts, unreadable } = input;
  const promises = commitments > 0 ? `（其中 ${commitments} 条含承诺：退款 / 保修等，已照资料生效）` : "";
  const parts = [adopted > 0 ? `${from}已入库 ${adopted} 条${promises}` : `${from}抽出 ${pending} 条`];
  if (conflicts > 0) parts.push(`${conflicts} 处说法对不上，等你在卡上定（这几条先不生效）`);
  else if (pending > 0) parts.push(`${pending} 条要你在卡上看一眼`);
  if (unreadable > 0) parts.push(`${unreadable} 处读不了`);
  return `${parts.join("；")}。`;
}

function hasUnread(batch: ImportBatch): boolean {
  const { urls, attachments } = knowledgeBatchUnread(batch);
  return urls.length + attachments.length > 0;
}

function batchKey({ workspace_id }: Knowledge, job_id: string): string {
  return `knowledge_batch:${workspace_id}:${job_id}`;
}

function batchIn(stored: string): ImportBatch | undefined {
  const record = jsonInAnswer(stored);
  if (!isRecord(record) || typeof record.job_id !== "string" || !Array.isArray(record.card_ids)) return undefined;
  return { ...emptyBatch(record.job_id, "", "documents"), ...(record as Partial<ImportBatch>) };
}
