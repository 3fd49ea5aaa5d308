import { lstat, mkdtemp, realpath } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { isGone } from "./spill-file.ts";

export const DEFAULT_ROOT = /^kiv-spill-[A-Za-z0-9]{6}$/;

const WRITABLE_BY_OTHERS = 0o022;
const STICKY = 0o1000;

export async function createDefaultRoot(): Promise<string> {
  return mkdtemp(join(await realpath(tmpdir()), "kiv-spill-"));
}

/** Whether there is a directory, and no link, in which nobody but this user can put anything. */
export async function isOwnDirectory(path: string): Promise<boolean> {
  try {
    const status = await lstat(path);
    const user = process.geteuid?.();
    if (!status.isDirectory()) return false;
    return user === undefined || (status.uid === user && (status.mode & WRITABLE_BY_OTHERS) === 0);
  } catch (error) {
    if (isGone(error)) return false;
    throw error;
  }
}

/** Whether no other user can replace a directory on the way to `path`, which must exist. Windows has no such modes. */
export async function hasProtectedAncestors(path: string): Promise<boolean> {
  const user = process.geteuid?.();
  if (user === undefined) return true;
  let child = await lstat(path);
  for (let current = path; dirname(current) !== current; current = dirname(current)) {
    const parent = await lstat(dirname(current));
    if (!parent.isDirectory()) return false;
    const isShared = (parent.mode & WRITABLE_BY_OTHERS) !== 0;
    // In a sticky directory only an entry's owner can rename or remove it.
    if (isShared && ((parent.mode & STICKY) === 0 || child.uid !== user)) return false;
    child = parent;
  }
  return true;
}
