import { randomUUID } from "node:crypto";
import { link, mkdir, open, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { ensureDirectory, syncDirectory } from "@quorvane-ai/kiv-util-fs";
import type { LogTree } from "./log-path.ts";
import { undoAndFail } from "./undo.ts";
import { ensureDurableDirectoryWin32, publishNewFileWin32 } from "./win32/durable-names.ts";

const PRIVATE_DIRECTORY = 0o700;
const PRIVATE_FILE = 0o600;

/** Makes the directory of a session for good, with those above it. */
export async function createSessionDirectory({ root }: LogTree, directory: string): Promise<void> {
  if (process.platform === "win32") {
    await ensureDurableDirectoryWin32(directory);
    return;
  }
  await ensureDirectory(root, PRIVATE_DIRECTORY);
  for (const level of [dirname(directory), directory]) {
    await mkdir(level, { recursive: true, mode: PRIVATE_DIRECTORY });
    // Also when it was there: whoever made it may not have come this far yet.
    await syncDirectory(dirname(level));
  }
}

/**
 * Puts a new file in place, whole and for good. Where there is one already, it stays, and this fails with "EEXIST": of
 * two processes, one makes the file.
 */
export async function publishNewFile(path: string, content: string | Buffer): Promise<void> {
  const staged = join(dirname(path), `.${randomUUID()}.tmp`);
  try {
    await writeSyncedTempFile(staged, content);
    if (process.platform === "win32") await publishNewFileWin32(staged, path);
    else await linkDurably(staged, path);
  } finally {
    // By now the name is gone, or one too many: what is in place doesn't depend on it.
    await rm(staged, { force: true }).catch(() => undefined);
  }
}

async function linkDurably(staged: string, path: string): Promise<void> {
  await link(staged, path);
  try {
    await syncDirectory(dirname(path));
  } catch (error) {
    // If the name stayed, the next attempt would take the file for somebody else's.
    await undoAndFail(error, () => rm(path), `failed to take back "${path}"`);
  }
}

async function writeSyncedTempFile(path: string, content: string | Buffer): Promise<void> {
  const file = await open(path, "wx", PRIVATE_FILE);
  try {
    await file.writeFile(content);
    await file.sync();
  } finally {
    await file.close();
  }
}
