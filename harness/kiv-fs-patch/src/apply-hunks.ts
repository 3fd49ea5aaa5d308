import { diffArrays } from "diff";
import { boundedDiff } from "./bounded-diff.ts";
import { PatchMismatchError } from "./patch-errors.ts";
import type { PatchHunk } from "./patch-operation.ts";
import { SearchableLines, seekSequence } from "./seek-sequence.ts";

/**
 * The text with each hunk's old lines replaced by its new ones. Hunks come in the order of the file. Without old lines, a
 * hunk adds after its last anchor, or at the end. Lines end with LF alone.
 */
export function applyHunks(text: string, hunks: readonly PatchHunk[]): string {
  const endsWithBreak = text === "" || text.endsWith("\n");
  const lines = text.split("\n");
  if (endsWithBreak) lines.pop();

  const file = new SearchableLines(lines);
  const pieces: (readonly string[])[] = [];
  let taken = 0;
  for (const [index, hunk] of hunks.entries()) {
    const start = locate(file, hunk, taken);
    if (start === undefined) throw mismatch(hunk, index, hunks.length);
    const end = start + hunk.oldLines.length;
    pieces.push(lines.slice(taken, start), replacement(lines.slice(start, end), hunk));
    taken = end;
  }
  const result = [...pieces, lines.slice(taken)].flat();
  return result.length > 0 && endsWithBreak ? `${result.join("\n")}\n` : result.join("\n");
}

function locate(file: SearchableLines, hunk: PatchHunk, from: number): number | undefined {
  const { oldLines, anchors = [], atEnd = false } = hunk;
  const isInsertion = oldLines.length === 0;
  if (isInsertion && (atEnd || anchors.length === 0)) return file.lines.length;
  // Hunks in one class or function all name it, so an anchor may stand above the hunk before.
  const start = belowAnchors(file, hunk, from) ?? belowAnchors(file, hunk, 0);
  if (start === undefined || (isInsertion && start < from)) return undefined;
  return seekSequence(file, oldLines, Math.max(start, from), atEnd);
}

/** The first line at which a hunk may begin, as far as its anchors from `from` on tell. */
function belowAnchors(file: SearchableLines, hunk: PatchHunk, from: number): number | undefined {
  const { oldLines, anchors = [] } = hunk;
  let start = from;
  for (const [index, anchor] of anchors.entries()) {
    const found = seekSequence(file, [anchor], start, false);
    if (found === undefined) return undefined;
    // Some hunks begin with their own anchor.
    start = oldLines.length === 0 || index < anchors.length - 1 ? found + 1 : found;
  }
  return start;
}

/** Context lines stay as the file has them, also where the match was a tolerant one. */
function replacement(found: readonly string[], { oldLines, newLines }: PatchHunk): readonly string[] {
  if (found.every((line, index) => line === oldLines[index])) return newLines;
  const changes = boundedDiff(oldLines.length + newLines.length, (bounds) =>
    diffArrays([...oldLines], [...newLines], bounds),
  );
  let passed = 0;
  return changes === undefined
    ? newLines
    : changes.flatMap(({ added, removed, value }) => {
        if (added) return value;
        passed += value.length;
        return removed ? [] : found.slice(passed - value.length, passed);
      });
}

function mismatch({ oldLines, anchors }: PatchHunk, index: number, count: number): PatchMismatchError {
  const wanted = [...(anchors ?? []).map((anchor) => `@@ ${anchor}`), ...oldLines].join("\n");
  const place = index === 0 ? "in the file" : "after the hunk before it";
  return new PatchMismatchError(
    `hunk ${index + 1} of ${count} does not apply: its lines were not found ${place}. Read the file and copy them exactly:\n${wanted}`,
  );
}
