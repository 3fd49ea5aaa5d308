/*
 * Builds the text that a model reads of an ended command: the two streams joined, then notes in
 * brackets on denials, timeouts and stops, and the exit status last. The joining helpers also
 * serve the reading of jobs, so both texts have the same form.
 */
import type { SandboxMode } from "@quorvane-ai/kiv-sandbox-policy";
import { exitStatusLine, type ShellOutput } from "@quorvane-ai/kiv-shell";
import type { CommandValue } from "./command-value.ts";
import { denialNotes } from "./sandbox-notes.ts";

type EndedCommand = Omit<CommandValue, "cwd" | "kind" | "aborted"> & { readonly stopped?: string };

/** What the model reads of a command that has ended. */
export function renderResult(result: EndedCommand, modes: readonly SandboxMode[]): string {
  const { stdout, stderr, sandbox, timedOut, timeoutMs, stopped } = result;
  // The placeholder appears only when both streams are empty. A truncated stream never is, because
  // renderStream puts a header before it.
  const output = joinStreams(renderStream(stdout), renderStream(stderr)) || "(no output)";
  const status = exitStatusLine(result);
  return withNotes(output, [
    ...denialNotes(sandbox, modes),
    ...(timedOut ? [`[timed out after ${timeoutMs}ms]`] : []),
    ...(stopped === undefined ? [] : [`[stopped: ${stopped}]`]),
    ...(status === undefined ? [] : [status]),
  ]);
}

function joinStreams(stdout: string, stderr: string): string {
  // "a" and "b" become "a", "[stderr]" and "b" on three lines. With an empty stdout the text
  // begins with the marker.
  return stderr === "" ? stdout : `${withLineEnd(stdout)}[stderr]\n${stderr}`;
}

/** Puts each note on a line of its own after the text. */
function withNotes(text: string, notes: readonly string[]): string {
  return notes.length === 0 ? text : withLineEnd(text) + notes.join("\n");
}

/**
 * Empty text gets no line end, or the marker or note after it would follow a blank line.
 */
function withLineEnd(text: string): string {
  return text === "" || text.endsWith("\n") ? text : `${text}\n`;
}

function renderStream({ text, truncated, spillPath }: ShellOutput): string {
  if (!truncated) return text;
  return `[only the end of the output; full output: ${spillPath ?? "(unavailable)"}]\n${text}`;
}
