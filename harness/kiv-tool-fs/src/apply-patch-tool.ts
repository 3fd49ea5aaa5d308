/*
 * Applies a patch of several file operations in two phases. `checkPatch` parses the patch and runs
 * each operation through a `Preflight`, collecting all refusals before it throws, so nothing is
 * committed unless every operation passed. `commitPatch` then carries out the resulting steps and
 * returns a record for each outcome. Those records feed the model's text, the client's diffs and
 * the list of affected paths. A failure after the first operation is returned as a result, not
 * thrown, because the completed part must be reported.
 */
import { parsePatch } from "@quorvane-ai/kiv-fs-patch";
import { defineTool, type ToolExecution } from "@quorvane-ai/kiv-tools";
import type { Context } from "@quorvane-ai/trellon";
import { diffsOf, presentDiffs } from "./change-diffs.ts";
import { presentPatch } from "./patch-card.ts";
import { commitPatch } from "./patch-commit.ts";
import { renderOutcomes } from "./patch-summary.ts";
import { failureOf, PatchRejectedError, recordOf, type Refusal } from "./patch-operation-record.ts";
import { Preflight, type PatchStep } from "./patch-preflight.ts";
import type { FsSandboxController } from "./sandbox-controller.ts";

const DESCRIPTION = `Adds, changes, moves and deletes text files with one patch. Read the files to change first. Every operation is checked before the first is begun. The patch looks like this:

*** Begin Patch
*** Add File: notes/new.txt
+each line of the new file
*** Update File: src/app.ts
*** Move to: src/main.ts
@@ function start() {
 a line that stays
-a line to remove
+a line to add
*** Delete File: old.txt
*** End Patch

"*** Move to:" is optional. Each changed place of a file begins with "@@", which may name a line somewhere above it to tell equal places apart. Give about three unchanged lines before and after a change, each with a blank in front. Changes come in the order of the file. "*** End of File" after a change says that it is at the end of the file. Without unchanged or removed lines, a change adds after its "@@" line, or at the end of the file.`;

/**
 * The key must be present even when its value is null, which keeps a file that doesn't exist apart
 * from one that is empty.
 */
const nullableText = { oneOf: [{ type: "string" }, { type: "null" }], required: true } as const;

export const applyPatchTool = (ctx: Context, sandbox: FsSandboxController) =>
  defineTool({
    name: "apply_patch",
    description: DESCRIPTION,
    parameters: { patch: { type: "string", required: true, description: "The patch." } },
    output: {
      schema: {
        type: "object",
        properties: {
          phase: { type: "string", const: "commit", required: true },
          cancelled: { type: "boolean", required: true },
          affectedPaths: { type: "array", items: { type: "string" }, required: true },
          operations: {
            type: "array",
            required: true,
            items: {
              type: "object",
              properties: {
                index: { type: "integer", required: true },
                kind: { type: "string", enum: ["add", "update", "delete", "move"], required: true },
                path: { type: "string", required: true },
                destination: { type: "string" },
                patchLine: { type: "integer", required: true },
                status: { type: "string", enum: ["completed", "failed", "skipped"], required: true },
                code: { type: "string" },
                message: { type: "string" },
                changes: {
                  type: "array",
                  items: {
                    type: "object",
                    properties: { path: { type: "string", required: true }, before: nullableText, after: nullableText },
                  },
                },
              },
            },
          },
        },
      },
      render: (_, { operations }) => [{ type: "text", text: renderOutcomes(operations) }],
      // Operations without `changes` add no diffs. `stopped` is set as soon as one operation
      // failed or was skipped, so clients can tell partial work from a finished patch.
      presentationMeta: (_, { operations }) => ({
        diffs: operations.flatMap(({ changes = [] }) => changes.flatMap(diffsOf)).map((diff) => ({ ...diff })),
        stopped: operations.some(({ status }) => status !== "completed"),
      }),
    },
    presentCall: ({ patch }) => presentPatch(patch),
    presentResult: (_, result) => presentDiffs(result),
    reportsPartialWork: true,
    // Runs the same check as `execute` but drops the steps, so it can only pass or throw.
    // `execute` checks again, since files may have changed in between.
    async checkEscalation({ patch }, execution) {
      await checkPatch(ctx, sandbox, patch, execution);
    },
    async execute({ patch }, execution) {
      const steps = await checkPatch(ctx, sandbox, patch, execution);
      const operations = await commitPatch(ctx, sandbox, steps, execution);
      // With the first one failed, nothing has been done.
      if (operations[0]?.status === "failed") throw new PatchRejectedError([operations[0]]);
      const completed = operations.filter(({ status }) => status === "completed");
      return {
        phase: "commit" as const,
        cancelled: execution.signal.aborted && completed.length < operations.length,
        affectedPaths: [...new Set(completed.flatMap(({ path, destination }) => [path, destination ?? path]))],
        operations,
      };
    },
  });

/** Fails with everything that keeps the patch from being applied. */
async function checkPatch(
  ctx: Context,
  sandbox: FsSandboxController,
  patch: string,
  execution: ToolExecution,
): Promise<PatchStep[]> {
  // One `Preflight` takes all operations in patch order, each awaited before the next, so the loop
  // must not be turned into parallel checks without looking at what it keeps between calls.
  const preflight = new Preflight(ctx, sandbox.policyOf(execution), execution);
  const steps: PatchStep[] = [];
  const refusals: Refusal[] = [];
  // Parsing happens outside the `try`, so a patch that can't be parsed ends the check at once with
  // the parser's own error.
  for (const [index, operation] of parsePatch(patch).entries()) {
    try {
      steps.push(await preflight.check(operation));
    } catch (error) {
      // A refusal doesn't end the loop, so one error can name every operation at fault. The index
      // is the position in the patch, not in the list of refusals.
      refusals.push({ ...recordOf(operation, index), ...failureOf(error) });
    }
  }
  // Taking the list apart proves to the type checker that at least one refusal is passed on.
  // `steps` leaves out refused operations, so it may be returned only when there are none.
  const [first, ...others] = refusals;
  if (first) throw new PatchRejectedError([first, ...others]);
  return steps;
}
