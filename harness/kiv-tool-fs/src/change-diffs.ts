import { boundedDiff } from "@quorvane-ai/kiv-fs-patch";
import type { FileDiff, ToolResult, ToolResultCard } from "@quorvane-ai/kiv-tools";
import { structuredPatch } from "diff";

/** What one operation made of one file. */
export interface FileChange {
  readonly path: string;
  /** Null when there was no file, or none that can be compared. */
  readonly before: string | null;
  /** Null when the file was deleted. */
  readonly after: string | null;
}

const CONTEXT_LINES = 3;
/** Comparing longer texts holds up the whole process for seconds, and all of them may end up in the result. */
const MAX_COMPARED_LENGTH = 1024 * 1024;

/** The changed regions of a file, each with a few lines around it. Where finding them costs too much, the whole file. */
export function diffsOf({ path, before, after }: FileChange): FileDiff[] {
  if (before === null) return [];
  if (after === null) return [{ path, oldText: before, newText: "" }];
  if (Math.max(before.length, after.length) > MAX_COMPARED_LENGTH) return [];
  const patch = boundedDiff(before.length + after.length, (bounds) =>
    structuredPatch(path, path, before, after, undefined, undefined, { context: CONTEXT_LINES, ...bounds }),
  );
  if (!patch) return [{ path, oldText: before, newText: after }];
  return patch.hunks.map(({ lines }) => ({ path, oldText: sideOf("-", lines), newText: sideOf("+", lines) ?? "" }));
}

/** The lines that one side of a hunk has. */
function sideOf(sign: "-" | "+", lines: readonly string[]): string | null {
  const own = lines.filter((line) => line.startsWith(" ") || line.startsWith(sign));
  return own.length === 0 ? null : own.map((line) => line.slice(1)).join("\n");
}

/** Shows the differences that a result carries. It may have been stored by another version, so they may be missing. */
export function presentDiffs(result: ToolResult): ToolResultCard | undefined {
  const { diffs } = (result.meta ?? {}) as { diffs?: unknown };
  if (result.isError || !Array.isArray(diffs) || diffs.length === 0 || !diffs.every(isFileDiff)) return undefined;
  return { card: "diff", diffs, locations: [...new Set(diffs.map(({ path }) => path))].map((path) => ({ path })) };
}

function isFileDiff(value: unknown): value is FileDiff {
  const { path, oldText, newText } = Object(value) as Partial<FileDiff>;
  return typeof path === "string" && (typeof oldText === "string" || oldText === null) && typeof newText === "string";
}
