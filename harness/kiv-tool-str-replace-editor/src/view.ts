/*
 * Shows a file with line numbers, or a directory as a sorted listing, cut to a maximum number of
 * characters. `view` takes one of the two ways by the target's type. A file's text is split into
 * lines, narrowed by `checkedRange` and numbered, and its version is announced as observed, which
 * later changes by the same agent build on. A directory is gathered by `listingOf` and not
 * announced.
 */
import { type FsDirectoryEntry, FsError, type FsTarget, withLfEndings } from "@quorvane-ai/kiv-fs";
import { cutOutput } from "@quorvane-ai/kiv-output-retention";
import { ToolArgsError, type ToolExecution } from "@quorvane-ai/kiv-tools";
import type { Context } from "@quorvane-ai/trellon";
import type { EditorArguments } from "./arguments.ts";
import { existingTarget, linesOf, observePresent } from "./targets.ts";

type Row = Pick<FsDirectoryEntry, "type" | "target">;

const UNLISTED = new Set(["node_modules", "__pycache__"]);
const TO_THE_END = -1;
const LINE_NUMBER_WIDTH = 6;

export async function view(
  ctx: Context,
  args: EditorArguments,
  execution: ToolExecution,
  maxChars: number,
): Promise<string> {
  const { target, type, version } = await existingTarget(ctx, args, execution);
  if (type === "directory") {
    if (args.view_range) {
      throw new ToolArgsError(["The `view_range` parameter is not allowed when `path` points to a directory."]);
    }
    // The limit holds for the rows alone; the heading comes on top of it.
    const listing = cutOutput(
      await listingOf(ctx, target, execution.signal),
      maxChars,
      "view a directory further down",
    );
    return `Here're the files and directories up to 2 levels deep in ${target.displayPath}, excluding hidden items, node_modules, and Python cache directories:\n${listing}\n`;
  }
  const lines = linesOf(withLfEndings(await ctx.fs.readText(target, execution.signal)));
  const [first, last] = args.view_range ? checkedRange(args.view_range, lines.length) : [1, lines.length];
  // This comes after the range check, so a call with a refused range doesn't count as having seen
  // the file.
  observePresent(ctx, target, version, execution);
  // Lines count from 1 and slice from 0: the range 2 to 3 becomes slice(1, 3), and its rows are
  // numbered 2 and 3. An end past the last line does no harm, as slice stops at the last one.
  const numbered = lines
    .slice(first - 1, last)
    .map((line, index) => `${String(first + index).padStart(LINE_NUMBER_WIDTH)}\t${line}`);
  const shown = cutOutput(numbered.join("\n"), maxChars, "use view_range to see the other lines");
  return `Here's the content of ${target.displayPath} with line numbers (total lines: ${lines.length}):\n${shown}`;
}

/** A range that reaches past the end of the file ends there. */
function checkedRange(range: readonly number[], lineCount: number): [first: number, last: number] {
  const refusal = (rule: string): ToolArgsError =>
    new ToolArgsError([`Invalid \`view_range\` ${JSON.stringify(range)}: ${rule}`]);
  const [first, last, ...surplus] = range;
  if (first === undefined || last === undefined || surplus.length > 0) throw refusal("it must hold two line numbers");
  // An empty file has no lines, yet a range starting at 1 is accepted for it and shows nothing.
  const lastLine = Math.max(1, lineCount);
  if (first < 1 || first > lastLine) throw refusal(`the first line must be from 1 through ${lastLine}`);
  // This has to come before the next check, which would refuse -1 as lying before the first line.
  if (last === TO_THE_END) return [first, lineCount];
  if (last < first) throw refusal("the last line must be -1, or not before the first");
  return [first, last];
}

async function listingOf(ctx: Context, directory: FsTarget, signal: AbortSignal): Promise<string> {
  // Filtering here, and not at the end, also keeps excluded directories from being read for the
  // second level.
  const entriesOf = async (target: FsTarget): Promise<Row[]> =>
    (await ctx.fs.listDir(target, signal)).filter(({ name }) => !name.startsWith(".") && !UNLISTED.has(name));
  const children = await entriesOf(directory);
  // The directory itself is a row too. The loop reads only its direct children, which is what
  // limits the depth to two.
  const levels: Row[][] = [[{ type: "directory", target: directory }], children];
  for (const { type, target } of children) {
    if (type !== "directory") continue;
    try {
      levels.push(await entriesOf(target));
    } catch (error) {
      // One directory that can't be read mustn't hide its neighbours. Viewing it tells what is wrong.
      if (signal.aborted || !(error instanceof FsError)) throw error;
    }
  }
  // The order of UTF-8 bytes is that of code points; the order of strings is not.
  return levels
    .flat()
    .map(({ type, target: { displayPath } }) => ({ type, displayPath, key: Buffer.from(displayPath) }))
    .sort((a, b) => Buffer.compare(a.key, b.key))
    .map(({ type, displayPath }) => `${letterOf(type)}\t${displayPath}\n`)
    .join("");
}

function letterOf(type: Row["type"]): string {
  if (type === "directory") return "d";
  return type === "file" ? "f" : "?";
}
