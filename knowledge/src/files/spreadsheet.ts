/*
 * Picks a reader by the ending of a file's name and hands it the bytes, so that every format comes
 * out as a list of grids.
 */
import { csvGrid } from "./csv.ts";
import { decodeText } from "./plain-text.ts";
import type { SheetGrid } from "./sheet-grid.ts";
import { readXls } from "./xls.ts";
import { readXlsx } from "./xlsx.ts";

const FORMATS = ["xls", "xlsx", "csv"] as const;
export type SheetFormat = (typeof FORMATS)[number];

export function sheetFormatOf({ filename, ref }: { filename?: string; ref: string }): SheetFormat | undefined {
  // The ref counts only when there is no filename at all, not when the filename has an unknown
  // ending.
  const name = (filename ?? ref).toLowerCase();
  return FORMATS.find((format) => name.endsWith(`.${format}`));
}

/** Throws a `KnowledgeError` for a damaged file. */
export function readSpreadsheet(format: SheetFormat, bytes: Uint8Array): SheetGrid[] {
  if (format === "csv") return [csvGrid("CSV", decodeText(bytes))];
  return format === "xls" ? readXls(bytes) : readXlsx(bytes);
}
