import { chmod, mkdir } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import { syncDirectory } from "@quorvane-ai/kiv-util-fs";

/** Makes a private directory that survives a power cut, below a boundary that is taken to do so already. */
export async function ensureDurableDirectory(path: string, boundary: string): Promise<void> {
  const wanted = resolve(path);
  await mkdir(wanted, { recursive: true, mode: 0o700 });
  await chmod(wanted, 0o700);
  if (wanted === resolve(boundary)) return;
  // Also those that were there: whoever made them may not have come to this point yet.
  for (const directory of directoriesFrom(dirname(wanted))) {
    await syncDirectory(directory);
    if (directory === resolve(boundary)) return;
  }
}

/** Keeps the names on the way from the root to a directory, and those in it, through a power cut. */
export async function syncDirectoriesBelow(root: string, path: string): Promise<void> {
  for (const directory of directoriesFrom(resolve(path))) {
    if (directory === resolve(root)) return;
    await syncDirectory(directory);
  }
}

/** A directory and all above it. */
function* directoriesFrom(path: string): Generator<string> {
  yield path;
  if (dirname(path) !== path) yield* directoriesFrom(dirname(path));
}
