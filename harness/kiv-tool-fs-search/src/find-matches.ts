/*
 * Searches file contents with ripgrep and turns its JSON output into matches with a path, a line
 * number and a shortened line. The arguments are checked first, then runRipgrep gets the options
 * together with the parser for the output. Parsing is strict: one malformed record fails the whole
 * search with a SearchError, so a partial list is never passed off as complete.
 */
import { trimTrailingPartialUtf8 } from "@quorvane-ai/kiv-output-retention";
import { ToolArgsError, type ToolExecution } from "@quorvane-ai/kiv-tools";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Context } from "@quorvane-ai/trellon";
import type { SearchConfig } from "./config.ts";
import type { Match } from "./result-view.ts";
import { type Findings, globOption, runRipgrep, SearchError } from "./ripgrep.ts";

interface GrepQuery {
  readonly pattern: string;
  readonly path?: string;
  readonly include?: string;
}

/**
 * A UTF-16 code unit takes at most three bytes in UTF-8; a character of four bytes takes up two
 * units.
 */
const MAX_BYTES_PER_CODE_UNIT = 3;

/** The lines that match a regular expression, in the order in which ripgrep found them. */
export function findMatches(
  ctx: Context,
  { pattern, path, include = "" }: GrepQuery,
  execution: ToolExecution,
  config: SearchConfig,
): Promise<Findings<Match>> {
  // Only the empty pattern is refused. Blanks are a valid regular expression, whereas an include
  // of blanks alone is an error.
  const violation = pattern === "" ? "pattern must be a non-empty string" : violationOfInclude(include);
  if (violation) throw new ToolArgsError([violation]);
  // Joined with "=", so that a pattern that starts with a dash isn't taken for an option.
  const options = ["--json", `--regexp=${pattern}`, ...(include ? [globOption(include)] : [])];
  const parse = (output: string): Match[] => parseMatches(output, config.grepMaxLineBytes);
  return runRipgrep(ctx, { options, path, parse }, execution, config);
}

function violationOfInclude(include: string): string | undefined {
  if (include === "") return undefined;
  if (include.trim() === "") return "include must be a non-empty glob when given";
  if (include.startsWith("!"))
    return 'include must be a positive glob filter; negated patterns ("!…") are not supported';
  // Commas count as separators only outside braces: "*.{ts,js}" passes, "*.ts,*.js" doesn't. The
  // depth stops at zero, or else the stray brace in "a},b" would make it negative and hide the
  // comma.
  let depth = 0;
  for (const character of include) {
    if (character === "{") depth += 1;
    else if (character === "}") depth = Math.max(0, depth - 1);
    else if (character === "," && depth === 0) {
      return "include must be one glob, not a comma-separated list (use {a,b} alternation instead)";
    }
  }
  return undefined;
}

/** Reads ripgrep's JSON lines. */
export function parseMatches(output: string, maxLineBytes: number): Match[] {
  const matches: Match[] = [];
  for (const text of output.split("\n")) {
    if (text === "") continue;
    const { type, data } = recordOf(text);
    // Ripgrep also reports where a file begins and ends and a summary; those records are skipped.
    if (type !== "match") continue;
    if (!isRecord(data)) throw malformed("a match record has no data");
    const path = pathOf(data.path);
    if (typeof data.line_number !== "number") throw malformed("a match record has no line number");
    matches.push({ path, lineNumber: data.line_number, line: lineOf(data.lines, maxLineBytes) });
  }
  return matches;
}

function recordOf(text: string): Record<string, unknown> {
  let record: unknown;
  try {
    record = JSON.parse(text);
  } catch (cause) {
    throw malformed("a line is not JSON", { cause });
  }
  if (!isRecord(record)) throw malformed("a record is not an object");
  return record;
}

/** A name that isn't UTF-8 comes as Base64, and is shown with replacement characters. */
function pathOf(path: unknown): string {
  if (isRecord(path) && typeof path.text === "string") return path.text;
  if (isRecord(path) && typeof path.bytes === "string") return Buffer.from(path.bytes, "base64").toString();
  throw malformed("a match record has no path text");
}

function lineOf(lines: unknown, maxBytes: number): string {
  if (!isRecord(lines)) throw malformed("a match record has no line content");
  const { text, bytes } = lines;
  if (typeof text === "string") return cutLine(withoutLineEnd(text), maxBytes);
  // Unlike a path, such a line isn't decoded; a fixed note takes its place.
  if (typeof bytes === "string") return "(line is not valid UTF-8)";
  throw malformed("a match record has neither line text nor bytes");
}

function withoutLineEnd(line: string): string {
  if (!line.endsWith("\n")) return line;
  // "\r\n" is removed as a whole, so no carriage return stays behind in the shown line.
  return line.slice(0, line.endsWith("\r\n") ? -2 : -1);
}

function cutLine(line: string, maxBytes: number): string {
  // The product is a cheap upper bound: with a limit of 2000, a line of up to 666 units passes
  // without its bytes being counted.
  if (line.length * MAX_BYTES_PER_CODE_UNIT <= maxBytes || Buffer.byteLength(line) <= maxBytes) return line;
  // The cut can fall inside a character. With a limit of 2, "aé" leaves "a" and half of "é", and
  // the trimming drops that half. The note added below isn't counted towards the limit.
  const head = trimTrailingPartialUtf8(Buffer.from(line).subarray(0, maxBytes));
  return `${Buffer.from(head).toString()} (line truncated)`;
}

function malformed(reason: string, options?: ErrorOptions): SearchError {
  return new SearchError(`grep got malformed output from ripgrep: ${reason}`, "SEARCH_MALFORMED_OUTPUT", options);
}
