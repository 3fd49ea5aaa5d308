import { readFile } from "node:fs/promises";
import { type FsLiteralEdit, type FsTarget, withLfEndings } from "@quorvane-ai/kiv-fs";
import { boundedDiff } from "@quorvane-ai/kiv-fs-patch";
import { diffArrays } from "diff";
import { assertNotAborted, fsErrorFromErrno } from "./failures.ts";
import { READ_FLAGS } from "./read-file.ts";
import { binaryFile, StrictDecoder } from "./text-content.ts";

const BYTE_ORDER_MARK = "\uFEFF";

/** A file's text in the form for editing, and how to get an edited text back into the file's own form. */
export interface EditableText {
  /** With LF endings and without a byte-order mark. */
  readonly text: string;
  /** With the replacement that made the text, the lines that stayed are known. Without it they are found by comparing. */
  readonly restore: (edited: string, replacement?: FsLiteralEdit) => string;
}

export async function readForEdit(target: FsTarget, signal?: AbortSignal): Promise<EditableText> {
  assertNotAborted("edit", signal);
  const bytes = await readFile(target.targetKey, { signal, flag: READ_FLAGS }).catch((error: unknown) => {
    throw fsErrorFromErrno("edit", target.displayPath, error);
  });
  assertNotAborted("edit", signal);
  // All of it: what is written back has to be what was there.
  if (bytes.includes(0)) throw binaryFile("edit", target.displayPath);
  const stored = new StrictDecoder("edit", target.displayPath).end(bytes);
  const mark = bytes.subarray(0, 3).equals(Buffer.from(BYTE_ORDER_MARK)) ? BYTE_ORDER_MARK : "";
  return {
    text: withLfEndings(stored),
    restore: (edited, replacement) => mark + restoreEndings(stored, edited, replacement),
  };
}

/** Gives each line that was there its own ending again, and a new line that of the line before it. */
function restoreEndings(stored: string, edited: string, replacement: FsLiteralEdit | undefined): string {
  const endings = stored.match(/\r?\n/g) ?? [];
  const [first = "\n"] = endings;
  if (endings.every((ending) => ending === first)) return edited.replaceAll("\n", first);

  const lines = edited.split("\n");
  const text = withLfEndings(stored);
  const origins = replacement ? originsAround(text, replacement) : originsOf(lines, text.split("\n"));
  return lines.map((line, index) => (index === 0 ? line : (endings[origins[index - 1] ?? 0] ?? first) + line)).join("");
}

/** The origins of the lines after a replacement. Only what it replaces has to be compared. */
function originsAround(text: string, { oldString, newString }: FsLiteralEdit): number[] {
  const oldLines = withLfEndings(oldString).split("\n");
  // The last line of the replacement ends in the piece after it.
  const within = originsOf(withLfEndings(newString).split("\n"), oldLines).slice(0, -1);
  const origins: number[] = [];
  let passed = 0;
  for (const [index, piece] of text.split(oldLines.join("\n")).entries()) {
    if (index > 0) {
      for (const origin of within) origins.push(passed + origin);
      passed += oldLines.length - 1;
    }
    const end = passed + piece.split("\n").length - 1;
    for (; passed < end; passed += 1) origins.push(passed);
  }
  return origins;
}

/** For each line, the old one that it is or that it follows. */
function originsOf(lines: readonly string[], oldLines: string[]): number[] {
  const changes = boundedDiff(oldLines.length + lines.length, (bounds) => diffArrays(oldLines, [...lines], bounds));
  // So many changed lines are a replacement throughout the file, and that leaves the lines where they are.
  if (changes === undefined) return lines.map((_, index) => index);
  const origins: number[] = [];
  let passed = 0;
  for (const { count, added, removed } of changes) {
    for (let index = 0; index < count; index += 1) {
      if (!added) passed += 1;
      if (!removed) origins.push(passed - 1);
    }
  }
  return origins;
}
