import type { CliJobView } from "@plenvaro/api/routes/upkeep/command-line-tools";

export type JobOutcome = Pick<CliJobView, "code" | "detail"> & { phase: "done" | "failed" | "cancelled" };

/** What a job tells while it runs. */
export interface JobProgress {
  signal: AbortSignal;
  onPhase: (phase: CliJobView["phase"]) => void;
  onLine: (line: string) => void;
}
