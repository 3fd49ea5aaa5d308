/*
 * Runs a brand's imports in the background and tells how they stand. `start` stores a batch, keeps
 * a live entry and calls the work, which reports through `step` and returns its summary; `run`
 * then stores the outcome, posts it to the matter and appends an event. While a job runs, its
 * state is read from the live entry, and afterwards from the store. `stop` aborts the one signal
 * that the jobs share and waits for them to end.
 */
import { randomBytes } from "node:crypto";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { cutText } from "@plenvaro/contracts/text";
import { type Knowledge, KnowledgeError } from "@plenvaro/knowledge";
import { emptyBatch, type ImportBatch, loadBatch, saveBatch, slowText } from "@plenvaro/knowledge/imports";
import { messageOf } from "@quorvane-ai/kiv-error";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import type { Brand } from "../../assembly/brand.ts";
import { work } from "../../work/feature.ts";

export type JobStage = "read" | "extract" | "conflict" | "land";

export interface LearnJob extends Pick<ImportBatch, "source" | "state" | "summary"> {
  /** Its batch has the same. */
  id: string;
  workspace_id: string;
  /** While it runs: of the current stage. */
  progress?: { done: number; total: number };
  activity?: { stage: JobStage; what: string; since: string };
  learned: number;
  started_at: string;
}

/** What the work of a job is handed. */
export interface JobRun {
  /** The work fills it in, and it is stored when the job ends. */
  batch: ImportBatch;
  signal: AbortSignal;
  step: (stage: JobStage, progress: { done: number; total: number }, what?: string) => void;
}

/** Gives the sentence that tells how it went. */
type Work = (run: JobRun) => Promise<string>;

interface LiveJob extends Pick<LearnJob, "progress" | "activity"> {
  batch: ImportBatch;
  ended?: Promise<void>;
  pastReading: PromiseWithResolvers<void>;
}

const CUT_OFF = "导入做到一半，服务停了。可以重试这一批。";
/** Nothing of it was asked for by link or file, so there is no batch to retry. */
const LEARNING_CUT_OFF = "学到一半，服务停了。再让我学一次就行，学过的不会重复。";
/**
 * Serves as both the interval and the limit. A step begun one minute into the job is 2 minutes old
 * at the first check and passes; at the second, after six minutes, it is told as 5 minutes.
 */
const SLOW_STEP_MS = 3 * MINUTE_MS;

/** One brand's imports in the background. A batch that is stored as running, and doesn't run here, was cut off. */
export class ImportJobs {
  private readonly brand: Brand;
  private readonly knowledge: Knowledge;
  private readonly live = new Map<string, LiveJob>();
  private readonly stopping = new AbortController();

  constructor(brand: Brand, knowledge: Knowledge) {
    this.brand = brand;
    this.knowledge = knowledge;
  }

  start(asked: Pick<ImportBatch, "source"> & Partial<ImportBatch>, perform: Work): LearnJob {
    const id = `klj_${randomBytes(12).toString("hex")}`;
    const batch = { ...emptyBatch(id, this.brand.clock.now(), asked.source), ...asked };
    // Stored before any work, so a server that dies leaves a `running` batch behind, which `jobOf`
    // then shows as cut off.
    saveBatch(this.knowledge, batch);
    const job: LiveJob = { batch, pastReading: Promise.withResolvers() };
    this.live.set(id, job);
    // `run` goes as far as its first wait right here, so the live entry has to exist already. The
    // catch keeps `ended` from rejecting, or one bad job would make `stop` give up on the rest.
    job.ended = this.run(job, perform).catch((error: unknown) => this.brand.server.report("ending an import", error));
    return this.jobOf(batch);
  }

  job(id: string): LearnJob | undefined {
    const batch = loadBatch(this.knowledge, id);
    return batch && this.jobOf(batch);
  }

  jobOf(stored: ImportBatch): LearnJob {
    const live = this.live.get(stored.job_id);
    // The live batch comes first, since the stored one is as old as the start of the job.
    const { job_id: id, source, state, summary, card_ids, at: started_at } = live?.batch ?? stored;
    const job = { id, workspace_id: this.brand.id, source, state, summary, learned: card_ids.length, started_at };
    if (state !== "running") return job;
    // Only the answer says failed here; the stored batch isn't changed.
    return live
      ? { ...job, progress: live.progress, activity: live.activity }
      : { ...job, state: "failed", summary: cutOff(job) };
  }

  /** Waits up to `ms` for the reading to end, so that a link that can't be read is told at once. */
  async settle(job: LearnJob, ms: number): Promise<LearnJob> {
    const reading = this.live.get(job.id)?.pastReading.promise;
    // When the time is up, the answer is the job as it stands.
    if (reading) await waitFor(reading, AbortSignal.timeout(ms)).catch(() => undefined);
    return this.job(job.id) ?? job;
  }

  async stop(): Promise<void> {
    this.stopping.abort();
    for (const { ended } of this.live.values()) await ended;
  }

  private async run(job: LiveJob, perform: Work): Promise<void> {
    const { batch } = job;
    const { signal } = this.stopping;
    const step: JobRun["step"] = (stage, progress, what = "") => {
      // Makes each report a place to stop. Work that goes long without a `step` has to watch
      // `signal` itself.
      signal.throwIfAborted();
      // Progress within a step keeps `since`, or a long loop that reports often would never count
      // as slow.
      const isSame = job.activity?.stage === stage && job.activity.what === what;
      if (!isSame) job.activity = { stage, what, since: this.brand.clock.now() };
      job.progress = progress;
      if (stage !== "read") job.pastReading.resolve();
    };
    const watch = setInterval(() => this.tellIfSlow(job), SLOW_STEP_MS).unref();
    try {
      batch.summary = await perform({ batch, signal, step });
      batch.state = "done";
    } catch (error) {
      batch.state = "failed";
      batch.summary = signal.aborted ? cutOff(batch) : `导入没成：${reasonOf(error)}`;
      // A `KnowledgeError` is only told in the summary; other errors also go to the server's
      // report.
      if (!signal.aborted && !(error instanceof KnowledgeError)) this.brand.server.report("an import", error);
    }
    clearInterval(watch);
    try {
      saveBatch(this.knowledge, batch);
      if (!signal.aborted) await this.announce(batch);
    } finally {
      // Goes only after saving: without a live entry, a batch still stored as running would look
      // cut off.
      this.live.delete(batch.job_id);
      // Frees `settle` when the work ended or failed without leaving the reading stage.
      job.pastReading.resolve();
    }
  }

  private async announce(batch: ImportBatch): Promise<void> {
    const { job_id, state, card_ids, summary = "" } = batch;
    await this.tell(batch, summary);
    this.brand.events.append({
      type: "knowledge.import.finished",
      actor: { kind: "system", id: "knowledge" },
      subject: { type: "knowledge_import", id: job_id },
      payload: { job_id, state, learned: card_ids.length },
    });
  }

  private tellIfSlow({ batch, activity }: LiveJob): void {
    const ms = activity ? Date.parse(this.brand.clock.now()) - Date.parse(activity.since) : 0;
    if (!activity || ms < SLOW_STEP_MS) return;
    const text = slowText({ ...activity, minutes: Math.floor(ms / MINUTE_MS) });
    this.tell(batch, text).catch((error: unknown) => this.brand.server.report("telling of a slow import", error));
  }

  private async tell({ matter_id, job_id }: ImportBatch, text: string): Promise<void> {
    // A job that belongs to no matter has nowhere to post, so nothing is told.
    if (matter_id === undefined) return;
    const ref = { type: "knowledge_import", id: job_id };
    const matters = (await this.brand.use(work)).work;
    matters.appendEvent(matter_id, { kind: "status", text, actor: { kind: "system", id: "knowledge" }, ref });
  }
}

function cutOff({ source }: Pick<ImportBatch, "source">): string {
  return source === "support" || source === "shadow" ? LEARNING_CUT_OFF : CUT_OFF;
}

export function reasonOf(error: unknown): string {
  return cutText(messageOf(error), 200);
}
