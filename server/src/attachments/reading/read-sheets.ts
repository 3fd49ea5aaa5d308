import { readSpreadsheet, type SheetFormat, type SheetGrid } from "@plenvaro/knowledge/files";
import { type SheetText, sheetText } from "../texts/sheet-text.ts";
import { readingOf, readInThread } from "./reader-thread.ts";

interface SheetFile {
  format: SheetFormat;
  bytes: Uint8Array;
}

interface CutSheetText extends SheetText {
  /** The file holds more. */
  isCut: boolean;
}

/** A CSV file is as large as it looks, and one of this size is read sooner than a thread starts. */
const SMALL_CSV_BYTES = 512 * 1024;

/** Rejects with a `KnowledgeError` for a damaged file, and for one that takes too much to read. */
export async function readSheets(file: SheetFile, signal: AbortSignal): Promise<SheetGrid[]> {
  if (isSmall(file)) return readSpreadsheet(file.format, file.bytes);
  return readInThread(import.meta.url, sheetsInThread, file, signal);
}

/** The first `most` characters. Cells by the million would hold up the server on their way out of the thread. */
export async function readSheetText(file: SheetFile & { most: number }, signal: AbortSignal): Promise<CutSheetText> {
  return isSmall(file) ? sheetTextOf(file) : readInThread(import.meta.url, sheetTextInThread, file, signal);
}

export const sheetsInThread = ({ format, bytes }: SheetFile) => readingOf(() => readSpreadsheet(format, bytes));
export const sheetTextInThread = (file: SheetFile & { most: number }) => readingOf(() => sheetTextOf(file));

function sheetTextOf({ format, bytes, most }: SheetFile & { most: number }): CutSheetText {
  const grids = readSpreadsheet(format, bytes);
  const written = sheetText(grids, most);
  return { ...written, isCut: written.rows < written.total || grids.some(({ cut }) => cut) };
}

function isSmall({ format, bytes }: SheetFile): boolean {
  return format === "csv" && bytes.length <= SMALL_CSV_BYTES;
}
