import { isAbsolute } from "node:path";
import { type FsEntryInfo, FsError, type FsTarget, type FsVersion } from "@quorvane-ai/kiv-fs";
import { ToolArgsError, type ToolExecution } from "@quorvane-ai/kiv-tools";
import type { Context } from "@quorvane-ai/trellon";
import type { EditorArguments } from "./arguments.ts";

export function resolveTarget(ctx: Context, path: string, { signal }: ToolExecution): Promise<FsTarget> {
  if (path.trim() === "") throw new ToolArgsError(["path must be a non-empty string"]);
  if (isAbsolute(path)) return ctx.fs.resolve(path, { signal });
  throw new ToolArgsError([
    `The path ${path} is not an absolute path, it should start with \`/\`. Maybe you meant /${path}?`,
  ]);
}

/** The regular file that a call names. For "view" it may be a directory too. */
export async function existingTarget(
  ctx: Context,
  { command, path }: EditorArguments,
  execution: ToolExecution,
): Promise<FsEntryInfo & { readonly target: FsTarget }> {
  const target = await resolveTarget(ctx, path, execution);
  const { displayPath } = target;
  const found = await ctx.fs.stat(target, execution.signal);
  if (!found) {
    observeAbsent(ctx, target, execution);
    throw new FsError(`The path ${displayPath} does not exist. Please provide a valid path.`, "FS_NOT_FOUND");
  }
  if (found.type === "file" || (found.type === "directory" && command === "view")) return { ...found, target };
  const refusal =
    found.type === "directory"
      ? `The path ${displayPath} is a directory and only the \`view\` command can be used on directories`
      : `cannot ${command === "view" ? "view" : "edit"} "${displayPath}": not a regular file or directory`;
  throw new FsError(refusal, "FS_NOT_REGULAR_FILE");
}

/** Tells that the calling agent knows this version of a file, and so may change it. */
export function observePresent(ctx: Context, target: FsTarget, version: FsVersion, execution: ToolExecution): void {
  ctx.events.announce("fs/observed", target, { kind: "present", version }, execution);
}

export function observeAbsent(ctx: Context, target: FsTarget, execution: ToolExecution): void {
  ctx.events.announce("fs/observed", target, { kind: "absent" }, execution);
}

/** The lines of a text with LF endings. A line end at the very end begins no further line. */
export function linesOf(text: string): string[] {
  const lines = text.split("\n");
  return lines.at(-1) === "" ? lines.slice(0, -1) : lines;
}
