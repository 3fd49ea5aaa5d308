import { type Brand, brandString, type SessionId, type ToolCallId } from "@quorvane-ai/kiv-brand";
import type {} from "@quorvane-ai/kiv-session";

export type JobId = Brand<string, "JobId">;
export const JobId = (text: string): JobId => brandString(text);

export type JobStatus = "running" | "stopping" | JobOutcome["status"];

/** What a producer starts a job with. */
export interface JobSpec {
  readonly kind: string;
  /** One line; of a shell job, the command. */
  readonly label: string;
  readonly toolCall?: { readonly callId: ToolCallId; readonly rootCallId: ToolCallId };
  /** The live agent with which the job ends. */
  readonly owner?: SessionId;
  /** The most bytes that a text about this job may have for the model. */
  readonly outputLimitBytes?: number;
  readonly output?: readonly JobOutputSource[];
  /** Called once, inside `start`. */
  run(producer: JobProducer): JobWork;
}

export interface JobWork {
  readonly done: Promise<JobOutcome>;
  /** Asks the work to stop. It has stopped when `done` settles. */
  cancel(reason: string): void;
}

export interface JobProducer {
  append(text: string, options?: { readonly channel?: string }): void;
  updateProgress(line: string): void;
}

/** A stream that the registry polls. */
export interface JobOutputSource {
  /** "stdout", "stderr" or the producer's own. The model never sees "log". */
  readonly channel?: string;
  read(fromByte: number): {
    readonly text: string;
    readonly nextOffset: number;
    /** Bytes before the text are lost. */
    readonly lossy: boolean;
    /** The file that holds the whole stream. */
    readonly spillPath?: string | undefined;
  };
}

export interface JobOutcome {
  readonly status: "completed" | "killed" | "failed";
  readonly detail?: string;
  /** What the model gets once. */
  readonly result?: string;
}

export interface JobChunk {
  readonly text: string;
  /** Its byte offset in the job's output. */
  readonly at: number;
  readonly channel?: string;
  /** Bytes were lost just before it. */
  readonly gapBefore?: true;
}

/** A job at one moment. Times are milliseconds since the epoch. */
export interface JobView extends Pick<JobSpec, "kind" | "label" | "owner" | "outputLimitBytes"> {
  readonly id: JobId;
  readonly status: JobStatus;
  readonly progress?: string;
  readonly detail?: string;
  readonly startedAt: number;
  readonly finishedAt?: number;
  readonly output: {
    /** The bytes that it has ever written. */
    readonly total: number;
    /** The offset of the oldest byte that is still in memory. */
    readonly earliest: number;
    readonly spillPaths?: readonly string[];
  };
}

export interface JobRead {
  readonly chunks: readonly JobChunk[];
  /** Bytes before the first chunk have left the memory. */
  readonly lossy: boolean;
  readonly result?: string;
  readonly job: JobView;
}

/** "producer" when nobody had asked the job to stop. */
export type JobSettleCause = "producer" | "kill" | "teardown";

export type JobEvent =
  | { readonly type: "registered" | "output" | "progress" | "stopping" | "removed"; readonly job: JobView }
  | { readonly type: "settled"; readonly job: JobView; readonly cause: JobSettleCause };

export type JobListener = (event: JobEvent) => unknown;

export interface JobEvents {
  /** "scope" hears of the jobs whose owners lie in the calling plugin's scope. It ends with that plugin. */
  subscribe(filter: { readonly owners: "all" | "scope" }, listener: JobListener): () => Promise<void>;
}

/** What an owner's log says of a job. */
export interface JobFact extends Pick<JobSpec, "kind" | "label" | "toolCall"> {
  readonly jobId: JobId;
  readonly owner: SessionId;
  readonly startedAt: number;
}

declare module "@quorvane-ai/kiv-session" {
  interface SessionEvents {
    "job/registered": JobFact;
    "job/settled": JobFact & JobOutcome & { readonly finishedAt: number };
  }
}
