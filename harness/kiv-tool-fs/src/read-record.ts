/*
 * Converts what a read returned into plain JSON to keep as a result's metadata, and turns such
 * metadata into a card for clients. The way back begins with a check of the record's shape, and a
 * record that fails it gives no card.
 */
import { extname } from "node:path";
import type { ToolResult, ToolResultCard } from "@quorvane-ai/kiv-tools";
import { isCount, type JsonValue } from "@quorvane-ai/kiv-util-values";
import type { ShownLine } from "./line-window.ts";

/** What clients need to show a read. Clients may store it, so it is checked when it comes back. */
interface ReadRecord {
  readonly path: string;
  readonly offset: number;
  readonly lines: readonly ShownLine[];
  readonly totalLines: number;
  /** Names the language for highlighting. */
  readonly lang?: string;
}

export function readRecordOf({ path, offset, lines, totalLines }: ReadRecord): JsonValue {
  // `src/A.TS` gives `ts`. Names such as `Makefile` or `.gitignore` have no extension, and `lang`
  // is then left out.
  const lang = extname(path).slice(1).toLowerCase();
  return {
    path,
    offset,
    lines: lines.map(({ number, text }) => ({ number, text })),
    totalLines,
    ...(lang !== "" && { lang }),
  };
}

export function presentRead(result: ToolResult): ToolResultCard | undefined {
  const record = result.meta;
  if (result.isError || !isReadRecord(record)) return undefined;
  const text = record.lines.map((line) => line.text).join("\n");
  // A read of an empty file has no first line, so the location falls back to `offset`.
  const [first] = record.lines;
  return {
    card: "generic",
    kind: "read",
    title: `Read ${record.path}`,
    content: [{ type: "text", text }],
    locations: [{ path: record.path, line: first?.number ?? record.offset }],
  };
}

function isReadRecord(value: unknown): value is ReadRecord {
  if (typeof value !== "object" || value === null) return false;
  const { path, offset, lines, totalLines, lang } = value as Partial<Record<keyof ReadRecord, unknown>>;
  if (typeof path !== "string" || !isCount(offset) || offset < 1 || !isCount(totalLines)) return false;
  if (!["string", "undefined"].includes(typeof lang) || !Array.isArray(lines)) return false;
  // Numbers must rise strictly from `offset` to at most `totalLines`. With offset 5 and 9 lines in
  // all, 5, 6, 9 passes, while 4, 5 and 6, 6 both fail.
  let previous = offset - 1;
  return lines.every((line: Partial<ShownLine> | null) => {
    const { number, text } = line ?? {};
    if (!isCount(number) || typeof text !== "string" || number <= previous || number > totalLines) return false;
    previous = number;
    return true;
  });
}
