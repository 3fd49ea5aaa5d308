import { PatchParseError } from "./patch-errors.ts";

export const BEGIN_MARKER = "*** Begin Patch";
export const END_MARKER = "*** End Patch";

const HERE_DOCUMENT_STARTS = ["<<EOF", "<<'EOF'", '<<"EOF"'];

export interface PatchLine {
  readonly text: string;
  /** Counted from 1, in the text as it was sent. */
  readonly number: number;
}

/** The lines between the markers, and the one with the end marker. */
export function patchLines(patch: string): { body: PatchLine[]; end: PatchLine } {
  const leadingSpace = patch.slice(0, patch.length - patch.trimStart().length);
  const offset = leadingSpace.split("\n").length;
  const lines = patch
    .trim()
    .split(/\r?\n/)
    .map((text, index): PatchLine => ({ text, number: offset + index }));

  const [begin, ...rest] = withoutHereDocument(lines);
  const end = rest.pop() ?? begin;
  if (begin?.text.trim() !== BEGIN_MARKER) throw new PatchParseError(begin?.number ?? 1, `Expected '${BEGIN_MARKER}'`);
  if (end?.text.trim() !== END_MARKER) throw new PatchParseError(end?.number ?? 1, `Expected '${END_MARKER}'`);
  // A text that went through two conversions has a second carriage return.
  return { body: rest.map(({ text, number }) => ({ text: text.replace(/\r$/, ""), number })), end };
}

/** Models are used to handing patches to a shell. */
function withoutHereDocument(lines: PatchLine[]): PatchLine[] {
  const isWrapped =
    lines.length >= 4 &&
    HERE_DOCUMENT_STARTS.includes(lines[0]?.text ?? "") &&
    lines.at(-1)?.text.endsWith("EOF") === true;
  return isWrapped ? lines.slice(1, -1) : lines;
}
