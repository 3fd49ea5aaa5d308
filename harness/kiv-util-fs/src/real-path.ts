import { readlink, realpath } from "node:fs/promises";
import { dirname, resolve } from "node:path";

/** Where a path leads when links are followed, whether or not there is a file yet. */
export async function realPathOf(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
  }
  // What can't be read as a link isn't one: the file itself is missing.
  const target = await readlink(path).catch(() => undefined);
  return target === undefined ? resolve(path) : realPathOf(resolve(dirname(path), target));
}
