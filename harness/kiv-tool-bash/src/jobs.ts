import type { ToolCallId } from "@quorvane-ai/kiv-brand";
import type { OutputPage } from "@quorvane-ai/kiv-subprocess";

/** What this tool needs of the service that keeps background jobs. */
export interface JobRegistry {
  start(spec: JobSpec): string | Promise<string>;
}

export interface JobSpec {
  readonly kind: string;
  readonly label: string;
  readonly toolCall: { readonly callId: ToolCallId; readonly rootCallId: ToolCallId };
  /** The agent that the job belongs to. */
  readonly owner?: string;
  readonly output: readonly JobOutputSource[];
  run(): { readonly done: Promise<JobOutcome>; cancel(reason: string): void };
}

export interface JobOutputSource {
  readonly channel: "stdout" | "stderr";
  read(fromByte: number): OutputPage;
}

export interface JobOutcome {
  readonly status: "completed" | "killed" | "failed";
  readonly detail: string;
}
