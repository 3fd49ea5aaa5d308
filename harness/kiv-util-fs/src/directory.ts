import { closeSync, fsyncSync, openSync } from "node:fs";
import { mkdir, open } from "node:fs/promises";
import { dirname, resolve } from "node:path";

/** Makes the names in a directory survive a power cut: creating or renaming a file changes its directory, not the file. */
export async function syncDirectory(path: string): Promise<void> {
  // Windows has no such call; its file system keeps names safe by itself.
  if (process.platform === "win32") return;
  const directory = await open(path, "r");
  try {
    await directory.sync();
  } catch (error) {
    if (!isUnsupported(error)) throw error;
  } finally {
    await directory.close();
  }
}

export function syncDirectorySync(path: string): void {
  if (process.platform === "win32") return;
  const directory = openSync(path, "r");
  try {
    fsyncSync(directory);
  } catch (error) {
    if (!isUnsupported(error)) throw error;
  } finally {
    closeSync(directory);
  }
}

/** Some network file systems don't know the call. The names are in place, so this is no failure of the change. */
function isUnsupported(error: unknown): boolean {
  return ["EINVAL", "ENOTSUP"].includes(String((error as NodeJS.ErrnoException).code));
}

/** Creates a directory and the missing ones above it, for good. Those that exist keep their mode. */
export async function ensureDirectory(path: string, mode?: number): Promise<void> {
  const wanted = resolve(path);
  const topmost = await mkdir(wanted, { recursive: true, mode });
  if (topmost === undefined) return;
  for (let created = wanted; created.length >= topmost.length; created = dirname(created)) {
    await syncDirectory(dirname(created));
  }
}
