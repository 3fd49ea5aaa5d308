import { lstat, readdir, realpath, rmdir, stat, unlink } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { errorChain } from "@quorvane-ai/kiv-llm";
import { DEFAULT_ROOT, hasProtectedAncestors, isOwnDirectory } from "./default-root.ts";
import { isGone, SESSION_DIRECTORY } from "./spill-file.ts";

export type Warn = (message: string) => void;

export interface SweepRoot {
  readonly path: string;
  readonly pruneWhenEmpty: boolean;
}

/** The root in use, and the default roots that other processes of this user have left in the temporary directory. */
export async function gatherSweepRoots(
  activeRoot: string | undefined,
  warn: Warn,
  defaultRootsBase = tmpdir(),
  signal?: AbortSignal,
): Promise<SweepRoot[]> {
  const byIdentity = new Map<string, SweepRoot>();
  for (const path of await defaultRootsIn(defaultRootsBase, warn)) {
    if (signal?.aborted) return [];
    await attempt(`stat ${path}`, warn, async () => {
      // Anybody can make a directory of that name, and lead the sweep to other files through it.
      if (!(await isOwnDirectory(path)) || !(await hasProtectedAncestors(path))) return;
      byIdentity.set(await identityOf(path), { path, pruneWhenEmpty: true });
    });
  }
  if (activeRoot !== undefined) {
    await attempt(`stat ${activeRoot}`, warn, async () => {
      byIdentity.set(await identityOf(activeRoot), { path: activeRoot, pruneWhenEmpty: false });
    });
  }
  return [...byIdentity.values()];
}

/** Removes the files from before the cut-off, and the directories that this leaves empty. Never fails. */
export async function sweepRoot(root: SweepRoot, cutoffMs: number, warn: Warn, signal: AbortSignal): Promise<void> {
  await attempt(`read ${root.path}`, warn, async () => {
    for (const name of await readdir(root.path)) {
      if (signal.aborted) return;
      const directory = join(root.path, name);
      // A configured root may be shared with other users. The listing is too old by now to tell a link.
      if (!SESSION_DIRECTORY.test(name) || !(await isOwnDirectory(directory))) continue;
      if (await sweepSessionDir(directory, cutoffMs, warn, signal)) await removeIfEmpty(directory, warn);
    }
    if (root.pruneWhenEmpty) await removeIfEmpty(root.path, warn);
  });
}

/** Answers whether the directory was left empty. */
export async function sweepSessionDir(
  directory: string,
  cutoffMs: number,
  warn: Warn,
  signal?: AbortSignal,
): Promise<boolean> {
  const names = await attempt(`read ${directory}`, warn, () => readdir(directory));
  if (!Array.isArray(names)) return false;
  let isEmpty = true;
  for (const name of names) {
    if (signal?.aborted) return false;
    if (!(await removeIfExpired(join(directory, name), cutoffMs, warn))) isEmpty = false;
  }
  return isEmpty;
}

/** Answers whether the entry is gone. */
async function removeIfExpired(path: string, cutoffMs: number, warn: Warn): Promise<boolean> {
  const status = await attempt(`stat ${path}`, warn, () => lstat(path));
  if (typeof status === "string") return status === "gone";
  if (!status.isFile() || status.mtimeMs >= cutoffMs) return false;
  return (await attempt(`remove ${path}`, warn, () => unlink(path))) !== "failed";
}

async function removeIfEmpty(directory: string, warn: Warn): Promise<void> {
  await attempt(`remove ${directory}`, warn, () =>
    rmdir(directory).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== "ENOTEMPTY" && error.code !== "EEXIST") throw error;
    }),
  );
}

async function defaultRootsIn(base: string, warn: Warn): Promise<string[]> {
  const paths = await attempt(`scan ${base} for default roots`, warn, async () => {
    // On macOS the temporary directory lies behind a link, which no root may have above it.
    const real = await realpath(base);
    return (await readdir(real)).filter((name) => DEFAULT_ROOT.test(name)).map((name) => join(real, name));
  });
  return Array.isArray(paths) ? paths : [];
}

/** The same for two paths of one directory. */
async function identityOf(path: string): Promise<string> {
  const { dev, ino } = await stat(path, { bigint: true });
  return `${dev}:${ino}`;
}

/** A step that fails costs a warning, and the sweep goes on. What is gone needs none: other processes sweep too. */
async function attempt<T>(what: string, warn: Warn, step: () => Promise<T>): Promise<T | "gone" | "failed"> {
  try {
    return await step();
  } catch (error) {
    if (isGone(error)) return "gone";
    try {
      warn(`spill-local: failed to ${what}: ${errorChain(error)}`);
    } catch {
      // There is nobody else to tell.
    }
    return "failed";
  }
}
