import type { Readable } from "node:stream";
import { HarnessError } from "@quorvane-ai/kiv-error";
import { headOfText } from "@quorvane-ai/kiv-output-retention";
import type {} from "@quorvane-ai/kiv-subprocess";
import { ToolArgsError, type ToolExecution } from "@quorvane-ai/kiv-tools";
import type {} from "@quorvane-ai/kiv-working-directory";
import type { Context } from "@quorvane-ai/trellon";
import { rgPath } from "@vscode/ripgrep";
import type { SearchConfig } from "./config.ts";

export class SearchError extends HarnessError {
  declare readonly code:
    | "SEARCH_INVALID_PATTERN"
    | "SEARCH_FAILED"
    | "SEARCH_RAW_OUTPUT_OVERFLOW"
    | "SEARCH_MALFORMED_OUTPUT";
}

export interface Search<Item> {
  readonly options: readonly string[];
  /** Where to search, when not in the working directory. */
  readonly path: string | undefined;
  /** Gets the output piece by piece, each of whole lines. */
  readonly parse: (output: string) => Item[];
}

export interface Findings<Item> {
  readonly found: Item[];
  /** What ripgrep said of the places that it couldn't search. */
  readonly complaint?: string;
}

const EXIT_NOTHING_FOUND = 1;
const EXIT_TROUBLE = 2;
const MAX_EXCERPT_LENGTH = 2000;
const INVALID_PATTERN = /regex parse error|error parsing glob/i;
/** To ripgrep it is an error when the directory is empty or a filter leaves no file. */
const NOTHING_SEARCHED = /^(?:rg: )?No files were searched/;

/** Runs ripgrep where the calling agent works. It ends with the call's signal, which carries the time limit. */
export async function runRipgrep<Item>(
  ctx: Context,
  { options, path, parse }: Search<Item>,
  { agent, name, signal }: ToolExecution,
  { rawOutputMaxBytes, stderrMaxBytes, graceMs }: SearchConfig,
): Promise<Findings<Item>> {
  if (path?.trim() === "") throw new ToolArgsError(["path must be a non-empty string when given"]);
  const child = ctx.subprocess.spawn({
    // A configuration file could change the output's form, or name a program to run on each file.
    argv: [rgPath, "--no-config", ...options, ...pathArguments(path)],
    cwd: agent ? await ctx.workingDirectory.ensure(agent, signal) : process.cwd(),
    stdio: { stdin: "ignore", stdout: "pipe", stderr: { maxBytes: stderrMaxBytes } },
    graceMs,
    signal,
  });
  const reading = readOutput(name, child.stdout, parse, rawOutputMaxBytes);
  const [found, { exitCode, signal: killedBy }] = await Promise.all([reading, child.done]).catch((error: unknown) => {
    child.terminate();
    throw error;
  });
  signal.throwIfAborted();

  if (exitCode === 0 || exitCode === EXIT_NOTHING_FOUND) return { found };
  const excerpt = excerptOf(child.collected.stderr?.readFrom(0).text ?? "");
  if (exitCode === EXIT_TROUBLE && found.length > 0) return { found, complaint: excerpt };
  if (exitCode === EXIT_TROUBLE && NOTHING_SEARCHED.test(excerpt)) return { found };
  if (INVALID_PATTERN.test(excerpt)) {
    throw new SearchError(`${name} pattern rejected by ripgrep: ${excerpt}`, "SEARCH_INVALID_PATTERN");
  }
  throw new SearchError(
    `${name} search failed (exit ${exitCode ?? killedBy})${excerpt && `: ${excerpt}`}`,
    "SEARCH_FAILED",
  );
}

/** Globs are read like the lines of an ignore file, where "#" begins a comment: that glob would let every file through. */
export function globOption(glob: string): string {
  return `--glob=${glob.startsWith("#") ? "\\" : ""}${glob}`;
}

function pathArguments(path: string | undefined): string[] {
  if (path === undefined) return [];
  // Even after "--", a lone dash is standard input.
  return ["--", path === "-" ? "./-" : path];
}

/** Parses while ripgrep is still searching, so the raw output is never held whole, and too much of it ends the search. */
async function readOutput<Item>(
  tool: string,
  stdout: Readable | undefined,
  parse: Search<Item>["parse"],
  maxBytes: number,
): Promise<Item[]> {
  const pieces: Item[][] = [];
  let bytes = 0;
  let unfinishedLine = "";
  for await (const text of (stdout?.setEncoding("utf8") ?? []) as AsyncIterable<string>) {
    bytes += Buffer.byteLength(text);
    if (bytes > maxBytes) {
      throw new SearchError(
        `${tool} produced more raw output than the subprocess seam retained within the ${maxBytes}-byte cap; narrow pattern, path, or include and retry`,
        "SEARCH_RAW_OUTPUT_OVERFLOW",
      );
    }
    const end = text.lastIndexOf("\n") + 1;
    if (end > 0) pieces.push(parse(unfinishedLine + text.slice(0, end)));
    unfinishedLine = end > 0 ? text.slice(end) : unfinishedLine + text;
  }
  return pieces.flat();
}

function excerptOf(errors: string): string {
  const text = errors.trim();
  return text.length > MAX_EXCERPT_LENGTH ? `${headOfText(text, MAX_EXCERPT_LENGTH)}…` : text;
}
