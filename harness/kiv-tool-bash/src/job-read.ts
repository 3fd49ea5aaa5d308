import type { SandboxMode } from "@quorvane-ai/kiv-sandbox-policy";
import type { SandboxRecord } from "@quorvane-ai/kiv-shell";
import { joinStreams, withNotes } from "./render-result.ts";
import { jobSandboxNotes } from "./sandbox-notes.ts";

export interface JobChunk {
  readonly channel?: string;
  readonly text: string;
}

/** A job's output since the last read. In which order the two streams were written is lost. */
export function ringDelta(chunks: readonly JobChunk[]): string {
  const textOf = (isStderr: boolean): string =>
    chunks
      .filter(({ channel }) => (channel === "stderr") === isStderr)
      .map(({ text }) => text)
      .join("");
  return joinStreams(textOf(false), textOf(true));
}

/** What the model reads of a job that runs a command. */
export function renderJobRead(
  delta: string,
  lossy: boolean,
  spillPaths: readonly string[],
  sandbox: SandboxRecord | undefined,
  modes: readonly SandboxMode[],
): string {
  const paths = spillPaths.join(", ") || "(unavailable)";
  return withNotes(delta, [
    ...(lossy ? [`[some output was dropped from memory; full output: ${paths}]`] : []),
    ...jobSandboxNotes(sandbox, modes),
  ]);
}
