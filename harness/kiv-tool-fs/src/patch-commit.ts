/*
 * Carries out the checked steps of a patch one after another and reports an outcome for each.
 * commitPatch turns a throw into a failed outcome and marks the steps after it as skipped, without
 * undoing those already done. One PatchCommit serves the whole patch, because its map of versions
 * lets a later step expect a file as an earlier step left it.
 */
import type { FsTargetKey, FsVersion, FsVersionExpectation } from "@quorvane-ai/kiv-fs";
import type { ToolExecution } from "@quorvane-ai/kiv-tools";
import type { Context } from "@quorvane-ai/trellon";
import type { FileChange } from "./change-diffs.ts";
import { type Failure, failureOf, type OperationRecord, recordOf } from "./patch-operation-record.ts";
import type { PatchStep } from "./patch-preflight.ts";
import type { FsSandboxController } from "./sandbox-controller.ts";
import { announceObservation } from "./tool-targets.ts";

export type OperationOutcome = OperationRecord &
  (
    | { readonly status: "completed"; readonly changes: readonly FileChange[] }
    | ({ readonly status: "failed" } & Failure)
    | { readonly status: "skipped" }
  );

/** Does the steps in order. After one that fails, the rest is left undone. */
export async function commitPatch(
  ctx: Context,
  sandbox: FsSandboxController,
  steps: readonly PatchStep[],
  execution: ToolExecution,
): Promise<OperationOutcome[]> {
  const commit = new PatchCommit(ctx, sandbox, execution);
  const outcomes: OperationOutcome[] = [];
  let hasFailed = false;
  for (const [index, step] of steps.entries()) {
    const record = recordOf(step.operation, index);
    // The loop goes on only to record the rest: if the second of three steps fails, the outcomes
    // are completed, failed, skipped.
    if (hasFailed) {
      outcomes.push({ ...record, status: "skipped" });
      continue;
    }
    try {
      outcomes.push({ ...record, status: "completed", changes: [await commit.run(step)] });
    } catch (error) {
      hasFailed = true;
      outcomes.push({ ...record, status: "failed", ...failureOf(error) });
    }
  }
  return outcomes;
}

class PatchCommit {
  private readonly ctx: Context;
  private readonly sandbox: FsSandboxController;
  private readonly execution: ToolExecution;
  /** What the steps so far have made of files that later ones may touch again. */
  private readonly versions = new Map<FsTargetKey, FsVersion>();

  constructor(ctx: Context, sandbox: FsSandboxController, execution: ToolExecution) {
    this.ctx = ctx;
    this.sandbox = sandbox;
    this.execution = execution;
  }

  async run(step: PatchStep): Promise<FileChange> {
    const { ctx, sandbox, execution } = this;
    const { operation, target, destination } = step;
    const { signal } = execution;
    const { path } = operation;
    if (operation.kind === "add") {
      // The file has to be new, so there is no earlier version to expect.
      const { version, after } = await sandbox.change(target, execution, (policy) =>
        ctx.fs.writeText(target, operation.content, { kind: "createIfAbsent" }, signal, policy),
      );
      this.versions.set(target.targetKey, version);
      return { path, before: null, after };
    }
    const expectation = this.expectationOf(step);
    if (operation.kind === "delete") {
      // No version is kept. The preflight lets a later step use this path only as a new file, and
      // that step records its own version.
      const { before } = await sandbox.change(target, execution, (policy) =>
        ctx.fs.deleteFile(target, expectation, signal, policy),
      );
      return { path, before, after: null };
    }
    const { version, before, after } = await sandbox.change(destination ?? target, execution, (policy) =>
      destination
        ? ctx.fs.moveText(target, destination, operation.hunks, expectation, signal, policy)
        : ctx.fs.patchText(target, operation.hunks, expectation, signal, policy),
    );
    // After a move the new version belongs to the destination, where later steps will look for it.
    // The source is announced as absent, since nothing is left there.
    this.versions.set((destination ?? target).targetKey, version);
    if (destination) announceObservation(ctx, target, { kind: "absent" }, execution);
    return { path: operation.moveTo ?? path, before, after };
  }

  /**
   * A version made by this patch wins over the one from the preflight, which is out of date by
   * then. If a first update takes a.ts from v1 to v2, a second one has to expect v2; expecting v1
   * would clash with the patch's own change.
   */
  private expectationOf({ target, expectation }: PatchStep): FsVersionExpectation | undefined {
    const version = this.versions.get(target.targetKey);
    return version === undefined ? expectation : { version };
  }
}
