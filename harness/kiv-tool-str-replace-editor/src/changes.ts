/*
 * Carries out the three commands that change a file. Each checks its arguments, resolves the
 * target, lets a waterfall hook supply an intent, writes or edits through `ctx.fs`, and then
 * announces the new version, so that the agent's next change can start from it. `create` wants the
 * path to be free, while `replace` and `insert` begin with `existingTarget`, which accepts nothing
 * but a regular file from them.
 */
import { FsError, type FsTarget, withLfEndings } from "@quorvane-ai/kiv-fs";
import type { SandboxPolicy } from "@quorvane-ai/kiv-sandbox-policy";
import { ToolArgsError, type ToolExecution } from "@quorvane-ai/kiv-tools";
import type { Context } from "@quorvane-ai/trellon";
import { type EditorArguments, nonEmpty, required } from "./arguments.ts";
import { existingTarget, linesOf, observeAbsent, observePresent, resolveTarget } from "./targets.ts";

/** A command that changes a file. It answers with the text for the model. */
type Change = (
  ctx: Context,
  args: EditorArguments,
  execution: ToolExecution,
  policy: SandboxPolicy | undefined,
) => Promise<string>;

export const create: Change = async (ctx, args, execution, policy) => {
  const text = required(args, "file_text");
  const target = await resolveTarget(ctx, args.path, execution);
  if (await ctx.fs.stat(target, execution.signal)) throw alreadyExists(target);
  // Otherwise a file that the agent has seen, and deleted since, would still be expected there.
  observeAbsent(ctx, target, execution);
  const intent = await ctx.waterfall("fs/write-intent", target, execution, async () => undefined);
  const { version } = await ctx.fs
    .writeText(target, text, intent ?? { kind: "createIfAbsent" }, execution.signal, policy)
    .catch((cause: unknown) => {
      // A file can still appear after the stat above. FS_NOT_OBSERVED is then told as an existing
      // file, with the first error as its cause; other errors pass unchanged.
      throw cause instanceof FsError && cause.code === "FS_NOT_OBSERVED" ? alreadyExists(target, { cause }) : cause;
    });
  observePresent(ctx, target, version, execution);
  return `New file created successfully at: ${target.displayPath}`;
};

export const replace: Change = async (ctx, args, execution, policy) => {
  // Without new_str the replacement is the empty string, which deletes old_str. An empty old_str
  // is refused, as it names no place in the file.
  const edit = { oldString: nonEmpty(args, "old_str"), newString: args.new_str ?? "", replaceAll: false };
  const { target } = await existingTarget(ctx, args, execution);
  const intent = await ctx.waterfall("fs/edit-intent", target, execution, async () => undefined);
  const { version } = await ctx.fs.editText(target, edit, intent, execution.signal, policy).catch((error: unknown) => {
    throw inOwnWords(error, target);
  });
  observePresent(ctx, target, version, execution);
  return edited(target);
};

export const insert: Change = async (ctx, args, execution, policy) => {
  const [after, addition] = [required(args, "insert_line"), nonEmpty(args, "new_str")];
  const { signal } = execution;
  const { target, version: found } = await existingTarget(ctx, args, execution);
  const intent = await ctx.waterfall("fs/edit-intent", target, execution, async () => undefined);
  // The hook's version wins over the one that stat found. Both are settled before the text is
  // read, so a write in between leaves this version out of date.
  const expected = { version: intent?.version ?? found };
  // The whole text serves as the string to replace, so the edit has just one place to match.
  const oldString = withLfEndings(await ctx.fs.readText(target, signal));
  const newString = withInsertion(oldString, after, withLfEndings(addition));
  // An edit keeps the file's line endings, but needs some text to replace.
  const { version } = await (oldString === ""
    ? ctx.fs.writeText(target, newString, { kind: "replaceIfVersion", ...expected }, signal, policy)
    : ctx.fs.editText(target, { oldString, newString, replaceAll: false }, expected, signal, policy));
  observePresent(ctx, target, version, execution);
  return edited(target);
};

/** The addition becomes whole lines. A text without a line end at its end stays so. */
function withInsertion(text: string, after: number, addition: string): string {
  const lines = linesOf(text);
  // An insert_line equal to the number of lines appends: "a\na\n" has two lines and takes 0, 1 or
  // 2.
  if (after < 0 || after > lines.length) {
    throw new ToolArgsError([`Invalid \`insert_line\` ${after}: it must be from 0 through ${lines.length}`]);
  }
  // The steps below would turn an addition of "x\n" to an empty file into "x", since they take the
  // final line end from the old text.
  if (text === "") return addition;
  // With "a\nb\n", 1 and "x", the lines a, x, b are joined to "a\nx\nb", and the next line puts
  // the last line end back.
  const joined = [...lines.slice(0, after), ...linesOf(addition), ...lines.slice(after)].join("\n");
  return text.endsWith("\n") ? `${joined}\n` : joined;
}

/** The file system's messages name arguments that this tool doesn't have. */
function inOwnWords(cause: unknown, { displayPath }: FsTarget): unknown {
  if (!(cause instanceof FsError)) return cause;
  // The code stays the same, so callers that look at it see no difference; only the wording
  // changes.
  const refusal = (reason: string): FsError =>
    new FsError(`cannot edit "${displayPath}": ${reason}`, cause.code, { cause });
  if (cause.code === "FS_EDIT_NOT_FOUND") return refusal("old_str does not occur in it; view the file, then retry");
  if (cause.code === "FS_AMBIGUOUS_EDIT") return refusal("old_str occurs more than once; include the text around it");
  return cause;
}

function alreadyExists({ displayPath }: FsTarget, options?: ErrorOptions): FsError {
  const message = `File already exists at: ${displayPath}. Cannot overwrite files using command \`create\`.`;
  return new FsError(message, "FS_ALREADY_EXISTS", options);
}

function edited({ displayPath }: FsTarget): string {
  return `The file ${displayPath} has been edited successfully.`;
}
