/*
 * Runs one piece of background work at a time and keeps a view of it that callers can poll.
 * `start` hands the work a control for cancelling and reporting bytes, and both the work's reports
 * and its ending are written into the same view object.
 */
import { randomUUID } from "node:crypto";
import { ApiError, type BrandMoveJob } from "@plenvaro/api";
import { messageOf } from "@quorvane-ai/kiv-error";
import type { Server } from "../assembly/server.ts";

export interface JobControl {
  /**
   * Aborting is only a request: the work has to watch this signal and stop by itself.
   */
  signal: AbortSignal;
  /**
   * Sets the total, while `advance` adds to what is done, so `advance` takes the size of a step
   * and not a running sum.
   */
  expect: (bytes: number) => void;
  advance: (bytes: number) => void;
}

interface Job {
  view: BrandMoveJob;
  abort: AbortController;
  /**
   * Fulfils even when the work failed, since a failure becomes a state of the view.
   */
  ended: Promise<void>;
}

const JOBS_KEPT = 20;

/** Exports and imports in the background, one at a time. They are forgotten at a restart. */
export class MoveJobs {
  private readonly jobs = new Map<string, Job>();
  private readonly server: Pick<Server, "clock" | "onStop">;

  constructor(server: Pick<Server, "clock" | "onStop">) {
    this.server = server;
    // Stopping waits for the work to wind down. For jobs that have ended the abort changes
    // nothing.
    server.onStop(() => Promise.all([...this.jobs.keys()].map((id) => this.cancel(id))));
  }

  start(
    { kind, workspace_id }: Pick<BrandMoveJob, "kind" | "workspace_id">,
    work: (control: JobControl) => Promise<BrandMoveJob["result"]>,
  ): BrandMoveJob {
    if (this.jobs.values().some(({ view }) => view.state === "running")) {
      throw new ApiError("conflict", "已经有一个品牌在导出或导入，等它做完再来");
    }
    const { clock } = this.server;
    // Shared with the view, so later counts show in a view already handed out.
    const progress = { done_bytes: 0, total_bytes: 0 };
    const id = `move_${randomUUID()}`;
    const view: BrandMoveJob = { id, kind, workspace_id, state: "running", started_at: clock.now(), progress };
    const abort = new AbortController();
    const end = (ending: Partial<BrandMoveJob>): void => void Object.assign(view, ending, { ended_at: clock.now() });
    // An error after an abort counts as cancelled, but work that still completes after one is
    // "finished".
    const ended = work({
      signal: abort.signal,
      expect: (bytes) => void (progress.total_bytes = bytes),
      advance: (bytes) => void (progress.done_bytes += bytes),
    }).then(
      (result) => end({ state: "finished", result }),
      (error: unknown) =>
        end(abort.signal.aborted ? { state: "cancelled" } : { state: "failed", error: messageOf(error) }),
    );
    this.jobs.set(id, { view, abort, ended });
    // The running job is the newest entry, so it is never dropped: with 21 jobs, only the first
    // goes.
    for (const old of [...this.jobs.keys()].slice(0, -JOBS_KEPT)) this.jobs.delete(old);
    return view;
  }

  view(id: string): BrandMoveJob {
    return this.require(id).view;
  }

  /** Settles when the job has cleaned up. One that has ended stays as it is. */
  async cancel(id: string): Promise<BrandMoveJob> {
    const { abort, ended, view } = this.require(id);
    abort.abort();
    await ended;
    return view;
  }

  private require(id: string): Job {
    const job = this.jobs.get(id);
    if (!job) throw new ApiError("not_found", `没有这个任务：${id}`);
    return job;
  }
}
