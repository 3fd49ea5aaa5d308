import { realpath, stat } from "node:fs/promises";
import { resolve } from "node:path";
import type { FileSystem } from "@quorvane-ai/kiv-fs";
import { openRealPath } from "@quorvane-ai/kiv-util-fs";

/** What a path leads to, with all links followed. */
export interface DiskEntry {
  readonly realPath: string;
  readonly isFile: boolean;
  readonly size: number;
  readonly version: string;
  /** Reads from the real path, which is the one that was checked. Fails if a link has been put in since. */
  text(signal: AbortSignal): AsyncIterable<string>;
}

/** The little that is asked of files here. */
export interface Disk {
  /** The absolute form of a path as a model wrote it. */
  absolute(path: string, cwd: string, signal: AbortSignal): Promise<string>;
  /** Nothing for a missing path. Every other failure is thrown. */
  find(path: string, signal: AbortSignal): Promise<DiskEntry | undefined>;
}

/** The harness's file system where one is mounted, else the local disk. */
export function diskOf(fileSystem: FileSystem | undefined): Disk {
  return fileSystem ? serviceDisk(fileSystem) : localDisk;
}

function serviceDisk(fs: FileSystem): Disk {
  return {
    absolute: async (path, cwd, signal) => (await fs.resolve(path, { cwd, signal })).displayPath,
    async find(path, signal) {
      // Most candidates are missing at every step, and resolving a missing path takes several system calls.
      if (!(await fs.lstat(path, {}, signal))) return undefined;
      const target = await fs.resolve(path, { signal });
      const entry = await fs.stat(target, signal);
      if (!entry) return undefined;
      const { type, size, version } = entry;
      const text = (reading: AbortSignal): AsyncIterable<string> => fs.streamText(target, reading);
      return { realPath: target.targetKey, isFile: type === "file", size, version, text };
    },
  };
}

const localDisk: Disk = {
  absolute: async (path, cwd) => resolve(cwd, path),
  async find(path, signal) {
    signal.throwIfAborted();
    try {
      const realPath = await realpath(path);
      const entry = await stat(realPath, { bigint: true });
      return {
        realPath,
        isFile: entry.isFile(),
        size: Number(entry.size),
        version: [entry.dev, entry.ino, entry.size, entry.mtimeNs, entry.ctimeNs].join(":"),
        async *text(reading) {
          await using file = await openRealPath(realPath);
          yield* file.createReadStream({ encoding: "utf8", signal: reading });
        },
      };
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      if (code === "ENOENT" || code === "ENOTDIR") return undefined;
      throw error;
    }
  },
};

/** Nothing for a file of more than `maxSourceBytes`, even one that grows while it is read. */
export async function readBounded(
  entry: DiskEntry,
  maxSourceBytes: number,
  signal: AbortSignal,
): Promise<string | undefined> {
  if (entry.size > maxSourceBytes) return undefined;
  let content = "";
  let bytes = 0;
  for await (const piece of entry.text(signal)) {
    bytes += Buffer.byteLength(piece);
    if (bytes > maxSourceBytes) return undefined;
    content += piece;
  }
  return content;
}
