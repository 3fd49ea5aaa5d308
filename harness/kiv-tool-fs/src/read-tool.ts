/*
 * Lets a model read a text file one range of lines at a time. The range is checked first, then the
 * path is resolved and looked at, and the text goes through a line window set up with the line and
 * byte limits. The value that comes out is used twice: as text for the model, ending in a footer
 * that says where to go on, and as the record from which the client's card is made. A finished
 * read also announces the file's version, which a later change is held against.
 */
import { FsError, type FsTarget } from "@quorvane-ai/kiv-fs";
import { defineTool, ToolArgsError } from "@quorvane-ai/kiv-tools";
import type { Context } from "@quorvane-ai/trellon";
import type { FileToolsConfig } from "./config.ts";
import { LineWindow, type WindowLimits } from "./line-window.ts";
import { presentRead, readRecordOf } from "./read-record.ts";
import { announceObservation, resolveTarget, statForRead } from "./tool-targets.ts";

export const readTool = (ctx: Context, config: FileToolsConfig) =>
  defineTool({
    name: "read",
    description: `Reads a text file and shows its lines with their numbers, up to ${config.readLimit} lines at a time. Read a file before you change it. Lines longer than ${config.readMaxLineLength} characters are shortened. The last line of the answer tells how to go on reading.`,
    parameters: {
      file_path: {
        type: "string",
        required: true,
        description: "The file, absolute or relative to the working directory.",
      },
      offset: { type: "integer", description: "The first line to show, counted from 1. Default: 1." },
      limit: { type: "integer", description: `The most lines to show. Default and maximum: ${config.readLimit}.` },
    },
    output: {
      schema: {
        type: "object",
        properties: {
          path: { type: "string", required: true },
          offset: { type: "integer", required: true },
          lines: {
            type: "array",
            required: true,
            items: {
              type: "object",
              properties: { number: { type: "integer", required: true }, text: { type: "string", required: true } },
            },
          },
          totalLines: { type: "integer", required: true },
          truncatedByBytes: { type: "boolean", required: true },
        },
      },
      render: (_, value) => [{ type: "text", text: renderRead(value) }],
      presentationMeta: (_, value) => readRecordOf(value),
    },
    isConcurrencySafe: () => true,
    presentCall: ({ file_path: path, offset = 1 }) => ({
      card: "generic",
      kind: "read",
      title: `Read ${path}`,
      locations: [{ path, line: Math.max(1, offset) }],
    }),
    presentResult: (_, result) => presentRead(result),
    async execute({ file_path: path, offset = 1, limit = config.readLimit }, execution) {
      const violations = violationsOf(offset, limit, config.readLimit);
      if (violations.length > 0) throw new ToolArgsError(violations);
      const target = await resolveTarget(ctx, path, execution);
      // Both facts date from before the read: `size` decides how the text is fetched, and
      // `version` is announced once the read has succeeded.
      const { size, version } = await statForRead(ctx, target, execution);

      const window = new LineWindow({
        offset,
        limit,
        maxLineLength: config.readMaxLineLength,
        maxBytes: config.readMaxBytes,
      });
      // The same window takes the text either way. From `readStreamMinSize` up it arrives in
      // pieces, so a large file need not be held as one string.
      if (size < config.readStreamMinSize) window.push(await ctx.fs.readText(target, execution.signal));
      else for await (const piece of ctx.fs.streamText(target, execution.signal)) window.push(piece);
      window.end();
      // The range can be judged only now, since the line count isn't known until the text has gone
      // through the window.
      assertInRange(window, offset, target);

      // The version from before the read: whoever changed the file meanwhile makes the next write fail.
      announceObservation(ctx, target, { kind: "present", version }, execution);
      const { lines, totalLines, truncatedByBytes } = window;
      return { path: target.displayPath, offset, lines, totalLines, truncatedByBytes };
    },
  });

/**
 * Collects the problems instead of stopping at the first: offset 0 with limit 0 gives two
 * messages. An empty list lets the call go on.
 */
function violationsOf(offset: number, limit: number, maxLimit: number): string[] {
  return [
    ...(offset < 1 ? ["offset must be a positive integer"] : []),
    ...(limit < 1 ? ["limit must be a positive integer"] : []),
    ...(limit > maxLimit ? [`limit must be less than or equal to ${maxLimit}`] : []),
  ];
}

/**
 * Offset 11 of a file with 10 lines fails. Offset 1 of an empty file doesn't, nor does an offset
 * past `totalLines` when the byte limit has cut the output.
 */
function assertInRange({ totalLines, truncatedByBytes }: LineWindow, offset: number, { displayPath }: FsTarget): void {
  const isStartOfEmptyFile = totalLines === 0 && offset === 1;
  if (truncatedByBytes || offset <= totalLines || isStartOfEmptyFile) return;
  throw new FsError(`offset ${offset} is out of range for "${displayPath}" (${totalLines} lines)`, "FS_NOT_FOUND");
}

interface ReadValue extends Pick<WindowLimits, "offset">, Pick<LineWindow, "totalLines" | "truncatedByBytes"> {
  readonly path: string;
  readonly lines: LineWindow["lines"] | readonly LineWindow["lines"][number][];
}

function renderRead(value: ReadValue): string {
  // When lines are shown, the empty string after them puts a blank line before the footer.
  const shown = value.lines.map(({ number, text }) => `${number}: ${text}`);
  return [
    `<path>${value.path}</path>`,
    "<type>file</type>",
    "<content>",
    ...(shown.length > 0 ? [...shown, ""] : []),
    footerOf(value),
    "</content>",
  ].join("\n");
}

function footerOf({ offset, lines, totalLines, truncatedByBytes }: ReadValue): string {
  // With no lines shown, `end` is one less than `offset`, so the advice to continue names the same
  // offset again. Offset 1 with 2 of 5 lines shown gives `end` 2 and `offset=3`.
  const end = lines.at(-1)?.number ?? offset - 1;
  // Comes before the comparison with `totalLines`, so a capped answer names no total and isn't
  // taken for the end of the file.
  if (truncatedByBytes) return `(Output capped. Showing lines ${offset}-${end}. Use offset=${end + 1} to continue.)`;
  if (end < totalLines) return `(Showing lines ${offset}-${end} of ${totalLines}. Use offset=${end + 1} to continue.)`;
  return `(End of file - total ${totalLines} lines)`;
}
