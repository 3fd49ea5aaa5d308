import { dirname } from "node:path";
import {
  FsError,
  type FsTarget,
  type FsTargetKey,
  type FsVersionExpectation,
  withLfEndings,
} from "@quorvane-ai/kiv-fs";
import { applyHunks, type PatchHunk, type PatchOperation } from "@quorvane-ai/kiv-fs-patch";
import type { SandboxPolicy } from "@quorvane-ai/kiv-sandbox-policy";
import type { ToolExecution } from "@quorvane-ai/kiv-tools";
import type { Context } from "@quorvane-ai/trellon";
import { withRemedy } from "./remedy.ts";
import { resolveTarget } from "./tool-targets.ts";

/** An operation that could be done when it was checked. */
export interface PatchStep {
  readonly operation: PatchOperation;
  readonly target: FsTarget;
  /** Where an updated file moves to. */
  readonly destination?: FsTarget | undefined;
  /** What has to hold for a file that no earlier operation of the patch touches. */
  readonly expectation?: FsVersionExpectation | undefined;
}

/** Goes through a patch without changing anything: each operation meets the files as those before it would leave them. */
export class Preflight {
  private readonly ctx: Context;
  private readonly policy: SandboxPolicy | undefined;
  private readonly execution: ToolExecution;
  /** The texts that the operations so far would leave, and null where they would leave no file. */
  private readonly outcome = new Map<FsTargetKey, string | null>();

  constructor(ctx: Context, policy: SandboxPolicy | undefined, execution: ToolExecution) {
    this.ctx = ctx;
    this.policy = policy;
    this.execution = execution;
  }

  /** Fails with the reason why the operation can't be done. */
  async check(operation: PatchOperation): Promise<PatchStep> {
    const target = await resolveTarget(this.ctx, operation.path, this.execution);
    try {
      await this.ctx.fs.assertMutable(target, this.policy);
      if (operation.kind === "add") {
        await this.requireAbsent("add", target);
        this.outcome.set(target.targetKey, operation.content);
        return { operation, target };
      }
      if (operation.kind === "delete") {
        const { expectation } = await this.requireFile("delete", target);
        this.outcome.set(target.targetKey, null);
        return { operation, target, expectation };
      }
      const destination = await this.destinationOf(operation.moveTo, target);
      return { operation, target, destination, ...(await this.checkUpdate(operation.hunks, target, destination)) };
    } catch (error) {
      throw await withRemedy(this.ctx.fs, error, target, this.policy, this.execution.signal);
    }
  }

  private async checkUpdate(
    hunks: readonly PatchHunk[],
    target: FsTarget,
    destination: FsTarget | undefined,
  ): Promise<{ expectation?: FsVersionExpectation | undefined }> {
    const { text, expectation } = await this.requireFile(destination ? "move" : "update", target);
    const after = applyHunks(text, hunks);
    if (destination) {
      await this.requireAbsent("move to", destination);
      this.outcome.set(target.targetKey, null);
    }
    this.outcome.set((destination ?? target).targetKey, after);
    return { expectation };
  }

  /** A file that moves to where it is stays there. */
  private async destinationOf(path: string | undefined, source: FsTarget): Promise<FsTarget | undefined> {
    if (path === undefined) return undefined;
    const destination = await resolveTarget(this.ctx, path, this.execution);
    if (destination.targetKey === source.targetKey) return undefined;
    await this.ctx.fs.assertMutable(destination, this.policy);
    return destination;
  }

  private async requireAbsent(verb: string, target: FsTarget): Promise<void> {
    const { ctx, execution, outcome } = this;
    const planned = outcome.get(target.targetKey);
    const isTaken = planned === undefined ? await ctx.fs.stat(target, execution.signal) : planned !== null;
    if (isTaken) {
      throw new FsError(`cannot ${verb} "${target.displayPath}": there is a file already`, "FS_ALREADY_EXISTS");
    }
    const obstacle = this.plannedFileBelow(target) ?? (await this.fileAbove(target));
    if (obstacle !== undefined) {
      throw new FsError(
        `cannot ${verb} "${target.displayPath}": the file "${obstacle}" is in the way`,
        "FS_ALREADY_EXISTS",
      );
    }
    // The answer can't matter: whatever was seen there, the file has to be a new one.
    await ctx.waterfall("fs/write-intent", target, execution, async () => undefined);
  }

  /** A file of the patch that makes a directory of the target. */
  private plannedFileBelow(target: FsTarget): string | undefined {
    for (const [targetKey, text] of this.outcome) {
      if (text !== null && this.ctx.fs.contains(target, { targetKey, displayPath: targetKey })) return targetKey;
    }
    return undefined;
  }

  /** A file that stands, or would by then, where the target needs a directory. */
  private async fileAbove(target: FsTarget): Promise<string | undefined> {
    const { fs } = this.ctx;
    const { signal } = this.execution;
    const parent = await fs.resolve(dirname(fs.processPath(target)), { signal });
    const planned = this.outcome.get(parent.targetKey);
    if (planned !== undefined) return planned === null ? undefined : parent.displayPath;
    const found = await fs.stat(parent, signal);
    if (!found) return this.fileAbove(parent);
    return found.type === "directory" ? undefined : parent.displayPath;
  }

  private async requireFile(
    verb: "update" | "move" | "delete",
    target: FsTarget,
  ): Promise<{ text: string; expectation?: FsVersionExpectation | undefined }> {
    const { ctx, execution, outcome } = this;
    const { displayPath } = target;
    const refuse = (reason: string, code: FsError["code"]): FsError =>
      new FsError(`cannot ${verb} "${displayPath}": ${reason}`, code);
    const planned = outcome.get(target.targetKey);
    if (planned === null) throw refuse("an earlier operation of the patch takes it away", "FS_NOT_FOUND");
    // Only an update goes through a link.
    const entry = verb === "update" ? undefined : await ctx.fs.lstat(displayPath, {}, execution.signal);
    if (entry?.type === "symlink") throw refuse("not a regular file", "FS_NOT_REGULAR_FILE");
    if (planned !== undefined) return { text: planned };

    const found = await ctx.fs.stat(target, execution.signal);
    if (!found) throw refuse("not found", "FS_NOT_FOUND");
    if (found.type !== "file") throw refuse("not a regular file", "FS_NOT_REGULAR_FILE");
    const intent = verb === "delete" ? "fs/delete-intent" : "fs/edit-intent";
    const expectation = await ctx.waterfall(intent, target, execution, async () => undefined);
    if (expectation && expectation.version !== found.version) {
      throw refuse("file changed since it was read", "FS_STALE_VERSION");
    }
    // What is deleted needn't be text.
    if (verb === "delete") return { text: "", expectation };
    const text = withLfEndings(await ctx.fs.readText(target, execution.signal));
    // Those who only read look for zero bytes at the start alone.
    if (text.includes("\0")) throw refuse("binary file", "FS_NOT_TEXT");
    return { text, expectation };
  }
}
