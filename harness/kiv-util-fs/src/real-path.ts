import { readlink, realpath } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";

/** Where a path leads when links are followed, whether or not there is a file yet. */
export async function realPathOf(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
  }
  // A link's ".." starts from the directory that it really lies in. Only a missing drive has none above it.
  const above = dirname(resolve(path));
  const directory = above === resolve(path) ? above : await realPathOf(above);
  // What can't be read as a link isn't one: the file itself is missing.
  const target = await readlink(path).catch(() => undefined);
  return target === undefined ? join(directory, basename(path)) : realPathOf(resolve(directory, target));
}
