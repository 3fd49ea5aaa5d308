import { ToolArgsError, type ToolExecution } from "@quorvane-ai/kiv-tools";
import type { Context } from "@quorvane-ai/trellon";
import type { SearchConfig } from "./config.ts";
import { type Findings, globOption, runRipgrep } from "./ripgrep.ts";

interface GlobQuery {
  readonly pattern: string;
  readonly path?: string;
}

const VERSION_CONTROL_DIRECTORIES = [".git", ".svn", ".hg", ".bzr", ".jj", ".sl"];
const PLAIN_NAME = /^[\w .-]+$/;
const EXCLUDE_ALL = "--glob=!**";
/** What pruning may add to the command line: its two arguments, each with the blank before it. */
const MAX_PRUNING_LENGTH = 8192;

/** The files that match a glob, oldest first. */
export function findFiles(
  ctx: Context,
  { pattern, path }: GlobQuery,
  execution: ToolExecution,
  config: SearchConfig,
): Promise<Findings<string>> {
  if (pattern.trim() === "") throw new ToolArgsError(["pattern must be a non-empty string"]);
  // Of several globs that match a path, the last one decides.
  const options = [
    "--files",
    ...(path === undefined ? pruningOf(pattern) : []),
    globOption(pattern),
    "--sort=modified",
    "--no-ignore",
    "--hidden",
    ...VERSION_CONTROL_DIRECTORIES.flatMap((name) => [`--glob=!**/${name}`, `--glob=!**/${name}/**`]),
  ];
  const parse = (output: string): string[] => output.split("\n").filter((line) => line !== "");
  return runRipgrep(ctx, { options, path, parse }, execution, config);
}

/** When a pattern spells its directories out, ripgrep needn't walk any other. */
function pruningOf(pattern: string): string[] {
  const directories = pattern.split("/").slice(0, -1);
  if (directories.length === 0 || !directories.every(isPlainDirectory)) return [];
  const admit = `--glob={${[...new Set(directories)].join(",")}}/`;
  return ` ${EXCLUDE_ALL} ${admit}`.length <= MAX_PRUNING_LENGTH ? [EXCLUDE_ALL, admit] : [];
}

function isPlainDirectory(name: string): boolean {
  return PLAIN_NAME.test(name) && name !== "." && name !== ".." && !VERSION_CONTROL_DIRECTORIES.includes(name);
}
