/*
 * Turns the text of a patch into file operations, in the order of the text. The body is first cut
 * into sections at the file headers, then each section is read as its action demands. The lines of
 * an update go into the latest hunk until a "@@" opens another. Whatever doesn't fit throws with a
 * line number, so a caller gets all operations or none.
 */
import { PatchParseError } from "./patch-errors.ts";
import { type PatchLine, patchLines } from "./patch-lines.ts";
import type { PatchHunk, PatchOperation } from "./patch-operation.ts";

/**
 * Lines of content begin with '+', '-' or a space, so text that looks like a header can't end a
 * section from inside a file.
 */
const FILE_HEADER = /^\*\*\* (Add|Delete|Update) File:(.*)$/;
const MOVE_HEADER = /^\*\*\* Move to:(.*)$/;
const END_OF_FILE = "*** End of File";
/** What other patch formats write after the "@@" of a hunk. It holds line numbers, which models get wrong. */
const LINE_RANGES = /^-\d+(?:,\d+)? \+\d+(?:,\d+)? @@/;

/** One file's part of a patch. */
interface Section {
  readonly header: PatchLine;
  readonly action: string;
  readonly path: string;
  readonly lines: PatchLine[];
}

export function parsePatch(patch: string): PatchOperation[] {
  const { body, end } = patchLines(patch);
  const sections: Section[] = [];
  for (const line of body) {
    const [, action, path] = FILE_HEADER.exec(line.text) ?? [];
    if (action !== undefined) sections.push({ header: line, action, path: pathOf(path, line), lines: [] });
    else if (sections.length > 0) sections.at(-1)?.lines.push(line);
    else if (line.text.trim() !== "")
      throw unexpected(line, "'*** Add File: ', '*** Delete File: ' or '*** Update File: '");
  }
  if (sections.length === 0) throw new PatchParseError(end.number, "Patch must contain at least one file operation");
  // The line after a section, the next header or the end marker, is where an unfinished last hunk
  // gets reported.
  return sections.map((section, index) => readOperation(section, sections[index + 1]?.header ?? end));
}

function readOperation(section: Section, next: PatchLine): PatchOperation {
  const { action, path } = section;
  const place = { path, lineNumber: section.header.number };
  if (action === "Add") return { kind: "add", ...place, content: readContent(section.lines) };
  if (action === "Update") return { kind: "update", ...place, ...readUpdate(section, next) };
  const surplus = section.lines.find(({ text }) => text.trim() !== "");
  if (surplus) throw unexpected(surplus, "the next file operation after a deletion");
  return { kind: "delete", ...place };
}

function readContent(lines: readonly PatchLine[]): string {
  let content = "";
  // Blank lines before the next header only separate it.
  const end = lines.findLastIndex(({ text }) => text !== "") + 1;
  // A blank line between others counts as an empty line even without its '+': "+a", "", "+b" give
  // "a\n\nb\n". Without lines the content is empty.
  for (const line of lines.slice(0, end)) {
    if (line.text !== "" && !line.text.startsWith("+")) throw unexpected(line, "'+' before each line of an added file");
    content += `${line.text.slice(1)}\n`;
  }
  return content;
}

function readUpdate({ path, header, lines }: Section, next: PatchLine): { hunks: PatchHunk[]; moveTo?: string } {
  const [first] = lines;
  // A move counts only directly below the file header. Further down it is an error, as a line
  // without a prefix.
  const [, destination] = MOVE_HEADER.exec(first?.text ?? "") ?? [];
  const moveTo = first && destination !== undefined ? pathOf(destination, first) : undefined;
  const hunks = readHunks(moveTo === undefined ? lines : lines.slice(1));
  if (hunks.length === 0) throw new PatchParseError(header.number, `Update for '${path}' requires at least one hunk`);
  // Only the last hunk can be empty, since `readHunks` reuses an empty one when another header
  // follows.
  if (isEmpty(hunks.at(-1))) {
    throw new PatchParseError(next.number, "Update hunk must contain context, added, or removed lines");
  }
  return moveTo === undefined ? { hunks } : { hunks, moveTo };
}

/**
 * A hunk still being read, with lists that can grow.
 */
interface OpenHunk extends PatchHunk {
  readonly oldLines: string[];
  readonly newLines: string[];
  readonly anchors: string[];
  atEnd: boolean;
}

function readHunks(lines: readonly PatchLine[]): PatchHunk[] {
  const hunks: OpenHunk[] = [];
  /** Lines without even a prefix: empty context inside a hunk, and mere spacing before a header. */
  let blanks = 0;
  for (const line of lines) {
    const open = hunks.at(-1);
    if (line.text === "") {
      blanks += 1;
      continue;
    }
    if (line.text.startsWith("@@")) {
      // Headers in a row narrow down the place of one hunk.
      const hunk = open && isEmpty(open) ? open : beginHunk(hunks);
      const anchor = anchorOf(line.text);
      if (anchor !== "") hunk.anchors.push(anchor);
    } else if (open?.atEnd) {
      throw unexpected(line, `'@@' after '${END_OF_FILE}'`);
    } else {
      // Blank lines wait until the next line shows what they were. After " a", "", "+b" the old
      // lines are "a" and "", the new ones "a", "" and "b". Those at the end of a section are
      // dropped.
      if (open) takeContext(open, blanks);
      // The "@@" of the first hunk may be missing.
      takeLine(open ?? beginHunk(hunks), line);
    }
    blanks = 0;
  }
  return hunks;
}

function beginHunk(hunks: OpenHunk[]): OpenHunk {
  const hunk = { oldLines: [], newLines: [], anchors: [], atEnd: false };
  hunks.push(hunk);
  return hunk;
}

function takeContext({ oldLines, newLines }: OpenHunk, blanks: number): void {
  const empty = Array<string>(blanks).fill("");
  oldLines.push(...empty);
  newLines.push(...empty);
}

function takeLine(hunk: OpenHunk, line: PatchLine): void {
  const prefix = line.text.charAt(0);
  const text = line.text.slice(1);
  // The marker has to be tested before the prefix, because '*' is not a valid one. The text must
  // not be empty: the prefix test would let it through, which is why `readHunks` holds blank lines
  // back.
  if (line.text.trimEnd() === END_OF_FILE) hunk.atEnd = true;
  else if (!" -+".includes(prefix)) throw unexpected(line, "' ', '-' or '+' before each line of a hunk");
  else {
    // " a" goes to both sides, "-a" only to the old lines and "+a" only to the new ones.
    if (prefix !== "+") hunk.oldLines.push(text);
    if (prefix !== "-") hunk.newLines.push(text);
  }
}

function anchorOf(header: string): string {
  const text = header.slice(2).trim();
  // "@@ class A @@" gives "class A". "@@ -1,2 +1,3 @@ run" gives nothing, so the text after the
  // line numbers is dropped as well.
  return LINE_RANGES.test(text) ? "" : text.replace(/\s*@@$/, "");
}

/**
 * Anchors alone don't fill a hunk. No hunk at all isn't an empty one.
 */
function isEmpty(hunk: PatchHunk | undefined): boolean {
  return hunk?.oldLines.length === 0 && hunk.newLines.length === 0;
}

function pathOf(text: string | undefined, line: PatchLine): string {
  const path = text?.trim();
  if (!path) throw new PatchParseError(line.number, `Expected a path after '${line.text.trim()}'`);
  return path;
}

function unexpected(line: PatchLine, expectation: string): PatchParseError {
  return new PatchParseError(line.number, `Expected ${expectation}, found '${line.text}'`);
}
