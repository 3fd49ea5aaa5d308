/*
 * Replaces a literal piece of text in one file. A call is checked first: checkEscalation tries the
 * edit in memory under the sandbox controller, and execute then does it through ctx.fs.editText.
 * Both validate the arguments, resolve the target and ask fs/edit-intent afresh, so nothing is
 * carried over from the dry run. The texts before and after come back as the result, from which
 * the diffs are made.
 */
import { applyLiteralEdit, withLfEndings } from "@quorvane-ai/kiv-fs";
import { defineTool, ToolArgsError } from "@quorvane-ai/kiv-tools";
import type { Context } from "@quorvane-ai/trellon";
import { diffsOf, presentDiffs } from "./change-diffs.ts";
import type { FsSandboxController } from "./sandbox-controller.ts";
import { assertAsExpected, resolveTarget } from "./tool-targets.ts";

export const editTool = (ctx: Context, sandbox: FsSandboxController) =>
  defineTool({
    name: "edit",
    description:
      "Replaces text in a file. Read the file first. old_string has to be exactly what the file holds, without the line numbers of read, and has to occur once, unless replace_all is true.",
    parameters: {
      file_path: {
        type: "string",
        required: true,
        description: "The file, absolute or relative to the working directory.",
      },
      old_string: { type: "string", required: true, description: "The text to replace." },
      new_string: { type: "string", required: true, description: "The text that takes its place." },
      replace_all: { type: "boolean", description: "Whether to replace every occurrence. Default: false." },
    },
    output: {
      schema: {
        type: "object",
        properties: {
          path: { type: "string", required: true },
          before: { type: "string", required: true },
          after: { type: "string", required: true },
        },
      },
      render: (_, { path }) => [{ type: "text", text: `Edited ${path}` }],
      presentationMeta: (_, change) => ({ diffs: diffsOf(change).map((diff) => ({ ...diff })) }),
    },
    // Built from the arguments alone, so the card shows only the replaced piece and not the whole
    // file.
    presentCall: ({ file_path: path, old_string: oldText, new_string: newText }) => ({
      card: "diff",
      title: `Edit ${path}`,
      diffs: [{ path, oldText, newText }],
      locations: [{ path }],
    }),
    presentResult: (_, result) => presentDiffs(result),
    async checkEscalation({ file_path: path, old_string: oldString, new_string: newString, replace_all }, execution) {
      // Comes before resolving, so bad arguments fail without a look at the path.
      validateEdit(path, oldString, newString);
      const target = await resolveTarget(ctx, path, execution);
      await sandbox.check(target, execution, async () => {
        const expectation = await ctx.waterfall("fs/edit-intent", target, execution, async () => undefined);
        await assertAsExpected(ctx, target, expectation, execution);
        // A dry run: it throws when old_string isn't there, or is there too often.
        const text = withLfEndings(await ctx.fs.readText(target, execution.signal));
        // The edited text is dropped, since only a throw counts here. Line endings are turned to
        // LF first, so that an old_string with plain line feeds also matches a file with CRLF.
        applyLiteralEdit(text, { oldString, newString, replaceAll: replace_all ?? false }, target.displayPath);
      });
    },
    async execute({ file_path: path, old_string: oldString, new_string: newString, replace_all }, execution) {
      validateEdit(path, oldString, newString);
      const target = await resolveTarget(ctx, path, execution);
      const edit = { oldString, newString, replaceAll: replace_all ?? false };
      const { before, after } = await sandbox.change(target, execution, async (policy) => {
        // The fallback gives undefined, which stands for no expectation about the version.
        const expectation = await ctx.waterfall("fs/edit-intent", target, execution, async () => undefined);
        return ctx.fs.editText(target, edit, expectation, execution.signal, policy);
      });
      return { path: ctx.fs.processPath(target), before, after };
    },
  });

/**
 * Gathers the violations instead of stopping at the first, so one error names them all: an empty
 * path with two empty strings gives three. An empty new_string alone is fine and removes the text.
 */
function validateEdit(path: string, oldString: string, newString: string): void {
  const violations = [
    ...(path.trim() === "" ? ["file_path must be a non-empty string"] : []),
    ...(oldString === "" ? ["old_string must be a non-empty string"] : []),
    ...(oldString === newString ? ["old_string and new_string must differ"] : []),
  ];
  if (violations.length > 0) throw new ToolArgsError(violations);
}
