import type { SessionId } from "@quorvane-ai/kiv-brand";
import { HarnessError } from "@quorvane-ai/kiv-error";
import { type Context, Service } from "@quorvane-ai/trellon";
import type { JobEvents, JobId, JobRead, JobSpec, JobView } from "./job.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    jobs: JobRegistry;
  }
}

export const JOB_ERROR_CODES = [
  "JOB_LIMIT_REACHED",
  "JOB_NOT_FOUND",
  "JOB_OWNER_NOT_LIVE",
  "JOB_OWNER_REGISTRY_UNAVAILABLE",
  "JOB_REGISTRY_DISPOSED",
  "JOB_WAIT_ABORTED",
] as const;

export type JobErrorCode = (typeof JOB_ERROR_CODES)[number];

export class JobError extends HarnessError {
  declare readonly code: JobErrorCode;

  constructor(message: string, code: JobErrorCode, options?: ErrorOptions) {
    super(message, code, options);
  }
}

/**
 * Work that goes on after the tool call that started it. A job with an owner is found only by a `caller` that is its
 * owner; one without is everybody's.
 */
export abstract class JobRegistry extends Service {
  constructor(ctx: Context) {
    super(ctx, "jobs");
  }

  abstract get events(): JobEvents;

  abstract start(spec: JobSpec): JobId;

  abstract get(id: JobId, caller?: SessionId): JobView;

  /** Oldest first. */
  abstract list(caller?: SessionId): JobView[];

  /** The output that the model has not read yet, which it then has. The result comes with one read only. */
  abstract read(id: JobId, caller?: SessionId): JobRead;

  /** Asks a job to stop. */
  abstract kill(id: JobId, caller?: SessionId, reason?: string): "requested" | "already-finished";

  /** Answers when the job has settled or the time is up, which is no failure. */
  abstract wait(id: JobId, timeoutMs: number, caller?: SessionId, signal?: AbortSignal): Promise<JobView>;

  /** Ends the jobs of an owner that is about to go, with the cause "teardown". Answers those that were unsettled. */
  abstract stopAll(owner: SessionId, reason: string): Promise<JobView[]>;
}
