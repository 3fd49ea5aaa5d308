import {
  FsError,
  type FsEntryInfo,
  type FsObservation,
  type FsTarget,
  type FsVersionExpectation,
  type FsWriteExpectation,
} from "@quorvane-ai/kiv-fs";
import { ToolArgsError, type ToolExecution } from "@quorvane-ai/kiv-tools";
import type {} from "@quorvane-ai/kiv-working-directory";
import type { Context } from "@quorvane-ai/trellon";

/** What a path that a model wrote leads to. Relative ones start at the working directory of its session. */
export async function resolveTarget(ctx: Context, path: string, execution: ToolExecution): Promise<FsTarget> {
  const { agent, signal } = execution;
  if (path.trim() === "") throw new ToolArgsError(["file_path must be a non-empty string"]);
  const cwd = agent && (await ctx.workingDirectory.ensure(agent, signal));
  return ctx.fs.resolve(path, { cwd, signal });
}

/** Looks at a file that is about to be read. That there is none is worth knowing too. */
export async function statForRead(ctx: Context, target: FsTarget, execution: ToolExecution): Promise<FsEntryInfo> {
  const found = await ctx.fs.stat(target, execution.signal);
  if (!found) {
    announceObservation(ctx, target, { kind: "absent" }, execution);
    throw new FsError(`cannot read "${target.displayPath}": not found`, "FS_NOT_FOUND");
  }
  if (found.type !== "file") {
    throw new FsError(`cannot read "${target.displayPath}": not a regular file`, "FS_NOT_REGULAR_FILE");
  }
  return found;
}

/** Fails when the file isn't what a change would expect right now. The change itself checks again, under its lock. */
export async function assertAsExpected(
  ctx: Context,
  target: FsTarget,
  expectation: FsWriteExpectation | FsVersionExpectation | undefined,
  { signal }: ToolExecution,
): Promise<void> {
  const found = await ctx.fs.stat(target, signal);
  const refuse = (reason: string, code: FsError["code"]): FsError =>
    new FsError(`cannot modify "${target.displayPath}": ${reason}`, code);
  if (found && found.type !== "file") throw refuse("not a regular file", "FS_NOT_REGULAR_FILE");
  if (!expectation) return;
  const version = "version" in expectation ? expectation.version : undefined;
  if (version === found?.version) return;
  throw version === undefined
    ? refuse("file has not been read", "FS_NOT_OBSERVED")
    : refuse("file changed since it was read", "FS_STALE_VERSION");
}

/** Tells what the calling agent now knows of a file. */
export function announceObservation(
  ctx: Context,
  target: FsTarget,
  observation: FsObservation,
  execution: ToolExecution,
): void {
  ctx.events.announce("fs/observed", target, observation, execution);
}
