import { KnowledgeError } from "@plenvaro/knowledge";
import { zipEntries, type ZipEntry, type ZipLimits } from "@plenvaro/knowledge/files";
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
    const archive: ArchiveFiles = { files: [], left: [] };
    for (const entry of zipEntries(bytes, LIMITS)) {
      const { path } = entry;
      const isWanted = IMAGE.test(path) || readableDocName(path) !== undefined;
      const content = isWanted && archive.files.length < MOST_FILES ? contentOf(entry) : undefined;
      if (content) archive.files.push({ path, bytes: content });
      else archive.left.push(path);
    }
    return archive;
  });

/** Nothing for a file that is damaged, locked or too large. The others are read all the same. */
function contentOf(entry: ZipEntry): Uint8Array | undefined {
  try {
    return entry.read();
  } catch (error) {
    if (error instanceof KnowledgeError) return undefined;
    throw error;
  }
}
