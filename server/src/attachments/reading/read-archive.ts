import { zipEntries, type ZipLimits } from "@plenvaro/knowledge/files";
import { readableDocName } from "./file-kinds.ts";
import { readingOf, readInThread } from "./reader-thread.ts";

export interface ArchiveFiles {
  files: { path: string; bytes: Uint8Array }[];
  /** The paths of those that were not taken out. */
  left: string[];
}

const MEGABYTE = 1024 * 1024;
const LIMITS: ZipLimits = { entryBytes: 20 * MEGABYTE, totalBytes: 64 * MEGABYTE };
const MOST_FILES = 20;
const IMAGE = /\.(?:png|jpe?g|gif|webp)$/i;

/** The documents and images of a ZIP archive. */
export function readArchive(bytes: Uint8Array, signal: AbortSignal): Promise<ArchiveFiles> {
  return readInThread(import.meta.url, archiveInThread, bytes, signal);
}

export const archiveInThread = (bytes: Uint8Array) =>
  readingOf((): ArchiveFiles => {
    const entries = zipEntries(bytes, LIMITS);
    const wanted = entries.filter(({ path }) => IMAGE.test(path) || readableDocName(path) !== undefined);
    const taken = new Set(wanted.slice(0, MOST_FILES));
    return {
      files: [...taken].map((entry) => ({ path: entry.path, bytes: entry.read() })),
      left: entries.flatMap((entry) => (taken.has(entry) ? [] : entry.path)),
    };
  });
