import { KnowledgeError } from "@plenvaro/knowledge";
import { readSpreadsheet, type SheetFormat, type SheetGrid } from "@plenvaro/knowledge/files";
import { isRecord, waitFor } from "@quorvane-ai/kiv-util-values";
import { offThread } from "../../assembly/off-thread.ts";

interface SheetFile {
  format: SheetFormat;
  bytes: Uint8Array;
}

/** A CSV file is as large as it looks, and one of this size is read sooner than a thread starts. */
const SMALL_CSV_BYTES = 512 * 1024;
const READER_HEAP_MEGABYTES = 512;
const READER_TIMEOUT_MS = 120_000;
const TOO_LARGE = "这份表格太大，读不完。拆成几份再传。";

/** One thread at a time, so that many uploads together take no more memory than one. */
let lastReading: Promise<unknown> = Promise.resolve();

/** A small workbook can unpack to minutes of work, so it is read in a thread with limits on time and memory. */
export async function readSheets(file: SheetFile, signal: AbortSignal): Promise<SheetGrid[]> {
  if (file.format === "csv" && file.bytes.length <= SMALL_CSV_BYTES) return readSpreadsheet("csv", file.bytes);
  const reading = lastReading.then(() => readInThread(file, signal));
  lastReading = reading.then(ignore, ignore);
  const grids = await waitFor(reading, signal);
  if ("refusal" in grids) throw new KnowledgeError("invalid_input", grids.refusal);
  return grids;
}

/** What the thread runs. An error would lose its class on the way back. */
export function gridsOrRefusal({ format, bytes }: SheetFile): SheetGrid[] | { refusal: string } {
  try {
    return readSpreadsheet(format, bytes);
  } catch (error) {
    if (error instanceof KnowledgeError) return { refusal: error.message };
    throw error;
  }
}

async function readInThread(file: SheetFile, stopping: AbortSignal) {
  const deadline = AbortSignal.timeout(READER_TIMEOUT_MS);
  const signal = AbortSignal.any([deadline, stopping]);
  try {
    return await offThread(import.meta.url, gridsOrRefusal, file, signal, READER_HEAP_MEGABYTES);
  } catch (error) {
    if (deadline.aborted || (isRecord(error) && error.code === "ERR_WORKER_OUT_OF_MEMORY"))
      return { refusal: TOO_LARGE };
    throw error;
  }
}

/** The caller of that reading hears how it went. */
function ignore(): void {}
