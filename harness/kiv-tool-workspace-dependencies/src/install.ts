import { mkdir, mkdtemp, readdir, rename, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { withFileLock } from "@quorvane-ai/kiv-util-fs";
import { PrimaryRuntimeError, readManifest, type RuntimeManifest } from "./manifest.ts";
import {
  checkPayload,
  copyTree,
  entryAt,
  pathsOf,
  readAliases,
  type WorkspaceDependencyPaths,
} from "./runtime-tree.ts";

const LOCK_NAME = ".primary-runtime";
const STAGING_PREFIX = ".primary-runtime-";
/** The holder may be copying a whole runtime to a slow disk. */
const LOCK_WAIT_MS = 10 * 60_000;

const previousOf = (root: string): string => `${root}.previous`;
const remove = (path: string): Promise<void> => rm(path, { recursive: true, force: true });

/** Makes `root` a copy of the runtime tree at `source`. The root is never half-written, wherever the process dies. */
export async function installPrimaryRuntime(
  source: string,
  root: string,
  signal: AbortSignal,
): Promise<WorkspaceDependencyPaths> {
  const manifest = await readManifest(source);
  if (manifest.platform !== process.platform) {
    throw new PrimaryRuntimeError(`${source} was built for ${manifest.platform}, and this is ${process.platform}`);
  }
  const install = async (): Promise<void> => {
    await recover(root);
    if (!(await holdsManifest(root, manifest))) return replace(source, root, manifest, signal);
    await readAliases(root, manifest);
    await checkPayload(root, manifest);
  };
  await mkdir(dirname(root), { recursive: true });
  // Without the lock, one process would take another's install in progress for the remains of a crash.
  await withFileLock(join(dirname(root), LOCK_NAME), install, { waitMs: LOCK_WAIT_MS, signal });
  return pathsOf(root, manifest);
}

/** Undoes what an install that died has left. */
async function recover(root: string): Promise<void> {
  const previous = previousOf(root);
  if (await entryAt(root)) await remove(previous);
  else if (await entryAt(previous)) await rename(previous, root);
  for (const name of await readdir(dirname(root))) {
    if (name.startsWith(STAGING_PREFIX)) await remove(join(dirname(root), name));
  }
}

async function holdsManifest(root: string, manifest: RuntimeManifest): Promise<boolean> {
  try {
    return JSON.stringify(await readManifest(root)) === JSON.stringify(manifest);
  } catch (error) {
    // A copy whose manifest is missing or damaged is replaced like an outdated one.
    if (error instanceof PrimaryRuntimeError || (error as NodeJS.ErrnoException).code === "ENOENT") return false;
    throw error;
  }
}

async function replace(source: string, root: string, manifest: RuntimeManifest, signal: AbortSignal): Promise<void> {
  const staging = await mkdtemp(join(dirname(root), STAGING_PREFIX));
  try {
    await copyTree(source, staging, manifest, signal);
    await checkPayload(staging, manifest);
    await swapIn(staging, root);
  } finally {
    await remove(staging);
  }
}

async function swapIn(staging: string, root: string): Promise<void> {
  const previous = previousOf(root);
  const hadRoot = (await entryAt(root)) !== undefined;
  if (hadRoot) await rename(root, previous);
  try {
    await rename(staging, root);
  } catch (error) {
    if (hadRoot) await rename(previous, root);
    throw error;
  }
  await remove(previous);
}
