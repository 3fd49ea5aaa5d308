import { randomUUID } from "node:crypto";
import { open, rename, rm, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { ensureDirectory, syncDirectory } from "./directory.ts";
import { realPathOf } from "./real-path.ts";

export interface WriteOptions {
  /** The file's mode; without it a file keeps the mode it had. */
  mode?: number;
  /** The mode of directories that have to be created. */
  dirMode?: number;
}

/**
 * Replaces a file's content in one step: a reader, or a crash, finds the old content or the new one. When it settles,
 * the new content survives a power cut. A link stays a link; the file it leads to is replaced.
 */
export async function writeFileAtomic(
  path: string,
  content: string | Uint8Array,
  options: WriteOptions = {},
): Promise<void> {
  const target = await realPathOf(path);
  const directory = dirname(target);
  await ensureDirectory(directory, options.dirMode);
  const mode = options.mode ?? (await modeOf(target));
  const staged = join(directory, `.${randomUUID()}.tmp`);
  try {
    await writeDurably(staged, content, mode);
    await rename(staged, target);
  } catch (error) {
    await rm(staged, { force: true });
    throw error;
  }
  await syncDirectory(directory);
}

async function modeOf(path: string): Promise<number | undefined> {
  try {
    return (await stat(path)).mode & 0o7777;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw error;
  }
}

async function writeDurably(path: string, content: string | Uint8Array, mode: number | undefined): Promise<void> {
  const file = await open(path, "wx", mode);
  try {
    // The process's own mask may have taken bits away.
    if (mode !== undefined) await file.chmod(mode);
    await file.writeFile(content);
    await file.sync();
  } finally {
    await file.close();
  }
}
