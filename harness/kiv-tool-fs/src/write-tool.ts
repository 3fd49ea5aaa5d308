/*
 * Creates or replaces a whole file under the sandbox policy of the call. The check and the write
 * both resolve the path and ask `fs/write-intent` which state the file is expected to be in. The
 * check compares that with the file and stops there, while the write hands it to the file system.
 * The texts from before and after the write become the diffs that clients see.
 */
import { defineTool } from "@quorvane-ai/kiv-tools";
import type { Context } from "@quorvane-ai/trellon";
import { diffsOf, presentDiffs } from "./change-diffs.ts";
import type { FsSandboxController } from "./sandbox-controller.ts";
import { assertAsExpected, resolveTarget } from "./tool-targets.ts";

export const writeTool = (ctx: Context, sandbox: FsSandboxController) =>
  defineTool({
    name: "write",
    description:
      "Writes a whole text file. Creates the file, and the directories it needs, or replaces what is there. Read an existing file first. To change parts of a file, use edit.",
    parameters: {
      file_path: {
        type: "string",
        required: true,
        description: "The file, absolute or relative to the working directory.",
      },
      content: { type: "string", required: true, description: "All of the file's text." },
    },
    output: {
      schema: {
        type: "object",
        properties: {
          path: { type: "string", required: true },
          operation: { type: "string", enum: ["create", "update"], required: true },
          before: { oneOf: [{ type: "string" }, { type: "null" }], required: true },
          after: { type: "string", required: true },
        },
      },
      render: (_, { path, operation }) => [
        { type: "text", text: `${operation === "create" ? "Created" : "Replaced the content of"} ${path}` },
      ],
      presentationMeta: (_, change) => ({ diffs: diffsOf(change).map((diff) => ({ ...diff })) }),
    },
    // The old text isn't known before the call has run, so all of the content is shown as new,
    // even when the file exists.
    presentCall: ({ file_path: path, content }) => ({
      card: "diff",
      title: `Write ${path}`,
      diffs: [{ path, oldText: null, newText: content }],
      locations: [{ path }],
    }),
    presentResult: (_, result) => presentDiffs(result),
    async checkEscalation({ file_path: path }, execution) {
      const target = await resolveTarget(ctx, path, execution);
      await sandbox.check(target, execution, async () => {
        // If no listener supplies an expectation, it is undefined, and `assertAsExpected` then
        // just refuses what isn't a regular file.
        const expectation = await ctx.waterfall("fs/write-intent", target, execution, async () => undefined);
        await assertAsExpected(ctx, target, expectation, execution);
      });
    },
    async execute({ file_path: path, content }, execution) {
      const target = await resolveTarget(ctx, path, execution);
      const { operation, before, after } = await sandbox.change(target, execution, async (policy) => {
        // Asked inside the operation, so that a failure here gets its remedy from `change` too. It
        // is asked anew, not carried over from `checkEscalation`, because the file may have
        // changed in between.
        const expectation = await ctx.waterfall("fs/write-intent", target, execution, async () => undefined);
        return ctx.fs.writeText(target, content, expectation, execution.signal, policy);
      });
      // `path` goes back as the model wrote it, not as the resolved target displays it.
      return { path, operation, before, after };
    },
  });
