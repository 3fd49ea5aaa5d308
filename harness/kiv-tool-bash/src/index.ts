export { type JobChunk, renderJobRead, ringDelta } from "./job-read.ts";
export { apply, inject, name } from "./plugin.ts";
