import { mkdtemp, rm, stat } from "node:fs/promises";
import { join, parse, resolve, toNamespacedPath } from "node:path";
import { isErrno } from "../log-errors.ts";
import { type Kernel32, kernel32 } from "./kernel32.ts";
import { win32Error } from "./win32-error.ts";

/** The call returns when the new name is on the disk. Without a further flag, it replaces nothing. */
const MOVEFILE_WRITE_THROUGH = 8;

/** Gives a file or directory its final name for good. Fails with "EEXIST" where there is one. */
export async function publishNewFileWin32(source: string, target: string, calls: Kernel32 = kernel32()): Promise<void> {
  if (calls.MoveFileExW(toNamespacedPath(source), toNamespacedPath(target), MOVEFILE_WRITE_THROUGH) !== 0) return;
  throw win32Error("MoveFileExW", calls.GetLastError(), source, target);
}

/** Makes a directory for good, with those above it. */
export async function ensureDurableDirectoryWin32(target: string, calls: Kernel32 = kernel32()): Promise<void> {
  const path = resolve(target);
  const { root } = parse(path);
  await assertDirectory(root);
  let parent = root;
  for (const segment of path.slice(root.length).split(/[\\/]+/)) {
    if (segment === "") continue;
    const directory = join(parent, segment);
    if (!(await assertDirectory(directory))) await createLeafDirectoryWin32(parent, directory, calls);
    parent = directory;
  }
}

/** A directory that is made in place may be lost with the power; one that is moved there isn't. */
async function createLeafDirectoryWin32(parent: string, target: string, calls: Kernel32): Promise<void> {
  const staged = await mkdtemp(join(parent, ".kiv-mkdir-"));
  try {
    await publishNewFileWin32(staged, target, calls);
  } catch (error) {
    await rm(staged, { recursive: true, force: true });
    if (!isErrno(error, "EEXIST") || !(await assertDirectory(target))) throw error;
  }
}

/** Whether a directory is there. Anything else in its place fails. */
async function assertDirectory(path: string): Promise<boolean> {
  try {
    if ((await stat(path)).isDirectory()) return true;
  } catch (error) {
    if (isErrno(error, "ENOENT")) return false;
    throw error;
  }
  throw Object.assign(new Error(`path exists but is not a directory: ${path}`), { code: "ENOTDIR" });
}
