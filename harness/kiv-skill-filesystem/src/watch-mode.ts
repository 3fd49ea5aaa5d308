/*
 * Finds the place to watch for a root that may be a link or may not exist yet, by climbing from
 * the root until a directory turns up.
 */
import { lstat, realpath, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isMissing } from "./roots.ts";

/** A root that exists is watched itself. For one that doesn't, the next step from its nearest ancestor is. */
export type WatchMode =
  | { readonly kind: "root"; readonly anchor: string }
  | { readonly kind: "ancestor"; readonly anchor: string; readonly nextPath: string };

export async function resolveWatchMode(root: string, followsLinks: boolean): Promise<WatchMode> {
  if (await isDirectory(root)) {
    const staysAtLink = !followsLinks && (await lstat(root)).isSymbolicLink();
    return { kind: "root", anchor: staysAtLink ? root : await realpath(root) };
  }
  // For /a/b/c where just /a exists, the first round finds /a/b missing and the second finds /a,
  // so the anchor is /a and nextPath is /a/b. A plain file at the root's path also ends up here,
  // as its own nextPath.
  for (let missing = root; ; missing = dirname(missing)) {
    const parent = dirname(missing);
    if (parent === missing) return { kind: "ancestor", anchor: parent, nextPath: root };
    if (!(await isDirectory(parent))) continue;
    const anchor = await realpath(parent);
    return { kind: "ancestor", anchor, nextPath: join(anchor, basename(missing)) };
  }
}

export async function isDirectory(path: string): Promise<boolean> {
  try {
    return (await stat(path)).isDirectory();
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
}
