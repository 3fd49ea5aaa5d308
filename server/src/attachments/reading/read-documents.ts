import { type DocumentFormat, type DocumentText, readDocument } from "@plenvaro/knowledge/files";
import { readingOf, readInThread } from "./reader-thread.ts";

interface DocumentFile {
  format: DocumentFormat;
  bytes: Uint8Array;
}

/** The text of a PDF, a Word file or slides. It rejects as `readSheets` does. */
export function readDocuments(file: DocumentFile, signal: AbortSignal): Promise<DocumentText> {
  return readInThread(import.meta.url, documentInThread, file, signal);
}

export const documentInThread = ({ format, bytes }: DocumentFile) => readingOf(() => readDocument(format, bytes));
