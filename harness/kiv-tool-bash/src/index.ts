export { type JobChunk, renderJobRead, ringDelta } from "./job-read.ts";
export type { JobOutcome, JobOutputSource, JobRegistry, JobSpec } from "./jobs.ts";
export { apply, inject, name } from "./plugin.ts";
