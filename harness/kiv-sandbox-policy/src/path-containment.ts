import type { BigIntStats } from "node:fs";
import { stat } from "node:fs/promises";
import { dirname, posix, resolve, win32 } from "node:path";

const CASE_SENSITIVE = process.platform !== "win32";

/** Whether `path` is written as `root` or something below it. Links aren't followed. */
export function isLexicallyUnder(
  path: string,
  root: string,
  caseSensitive: boolean = CASE_SENSITIVE,
  platform: NodeJS.Platform = process.platform,
): boolean {
  const { resolve, sep } = platform === "win32" ? win32 : posix;
  const comparable = (text: string): string => (caseSensitive ? resolve(text) : resolve(text).toLowerCase());
  const inner = comparable(path);
  const outer = comparable(root);
  return inner === outer || inner.startsWith(outer.endsWith(sep) ? outer : outer + sep);
}

/**
 * Whether `path` lies under `root`, however the two are written: a directory on the way up from `path` is the same one as
 * `root`. A link inside the root that leads out of it still counts as inside, so whoever confines writes passes a path
 * without links.
 */
export async function isPathUnder(
  path: string,
  root: string,
  caseSensitive: boolean = CASE_SENSITIVE,
): Promise<boolean> {
  if (isLexicallyUnder(path, root, caseSensitive)) return true;
  const rootStats = await statsOf(root);
  if (rootStats === undefined) return false;
  for (let current = resolve(path); ; current = dirname(current)) {
    const stats = await statsOf(current);
    if (stats?.ino === rootStats.ino && stats.dev === rootStats.dev) return true;
    if (dirname(current) === current) return false;
  }
}

async function statsOf(path: string): Promise<BigIntStats | undefined> {
  try {
    return await stat(path, { bigint: true });
  } catch {
    // Missing or out of reach: either way it can't be shown to be the root.
    return undefined;
  }
}
