import { constants, readlinkSync } from "node:fs";
import { mkdir, open } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { FsError, type FsTarget, FsTargetKey } from "@quorvane-ai/kiv-fs";
import { syncDirectory } from "@quorvane-ai/kiv-util-fs";
import { probe } from "./file-probe.ts";

/** Opens a directory as a mere place, which needs no right to read it. The runtime doesn't name this flag of Linux. */
const O_PATH = 0o10000000;

/**
 * Hands an operation a path of the target whose directory can't be exchanged. With the plain path, a program could make
 * a link of the directory after a sandbox policy has looked at it, and so lead a change to anywhere. Only Linux has such
 * paths.
 */
export async function withHeldDirectory<T>(
  { targetKey, displayPath }: FsTarget,
  operation: (path: string) => Promise<T>,
): Promise<T> {
  if (process.platform !== "linux") return operation(targetKey);
  const directory = dirname(targetKey);
  const held = await open(directory, O_PATH | constants.O_DIRECTORY);
  try {
    const path = `/proc/self/fd/${held.fd}`;
    // The kernel answers this from memory.
    if (readlinkSync(path) !== directory) {
      throw new FsError(`cannot change "${displayPath}": its directory has been replaced`, "FS_STALE_VERSION");
    }
    return await operation(join(path, basename(targetKey)));
  } finally {
    await held.close();
  }
}

/** Creates the directory of a target and the missing ones above it, each in its held parent. */
export async function ensureDirectoryOf(target: FsTarget): Promise<void> {
  const directory = { ...target, targetKey: FsTargetKey(dirname(target.targetKey)) };
  if (await probe(directory.targetKey)) return;
  await ensureDirectoryOf(directory);
  await withHeldDirectory(directory, async (path) => {
    await mkdir(path).catch((error: unknown) => {
      // Somebody else was faster.
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    });
    await syncDirectory(dirname(path));
  });
}
