import { readSpreadsheet, type SheetFormat, type SheetGrid } from "@plenvaro/knowledge/files";
import { readingOf, readInThread } from "./reader-thread.ts";

interface SheetFile {
  format: SheetFormat;
  bytes: Uint8Array;
}

/** A CSV file is as large as it looks, and one of this size is read sooner than a thread starts. */
const SMALL_CSV_BYTES = 512 * 1024;

/** Rejects with a `KnowledgeError` for a damaged file, and for one that takes too much to read. */
export async function readSheets(file: SheetFile, signal: AbortSignal): Promise<SheetGrid[]> {
  if (file.format === "csv" && file.bytes.length <= SMALL_CSV_BYTES) return readSpreadsheet("csv", file.bytes);
  return readInThread(import.meta.url, sheetsInThread, file, signal);
}

export const sheetsInThread = ({ format, bytes }: SheetFile) => readingOf(() => readSpreadsheet(format, bytes));
