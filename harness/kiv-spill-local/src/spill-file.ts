import { createHash, randomBytes } from "node:crypto";
import { type FileHandle, lstat, mkdir, open, rm } from "node:fs/promises";
import { join } from "node:path";
import { encodeFileName } from "@quorvane-ai/kiv-util-values";

/** A sweep enters nothing else, so a root may be a directory that holds other things too. */
export const SESSION_DIRECTORY = /^session-[0-9a-f]{16}$/;

/** With the random part before it, this stays below the 255 bytes that file systems allow. */
const MAX_NAME_LENGTH = 200;
const MAX_ATTEMPTS = 5;

export interface SpillFile {
  readonly root: string;
  readonly sessionId: string;
  readonly suggestedName: string;
  readonly content: string;
}

/** Writes a new file that only this user can read. */
export async function saveTextFile(file: SpillFile): Promise<{ path: string; bytes: number }> {
  // A digest, because an id may be of any length and differ from another only in case.
  const directory = join(
    file.root,
    `session-${createHash("sha256").update(file.sessionId).digest("hex").slice(0, 16)}`,
  );
  const name = `${randomBytes(6).toString("hex")}-${encodeFileName(file.suggestedName).slice(-MAX_NAME_LENGTH)}`;
  const path = join(directory, name);
  try {
    await using handle = await createIn(directory, path);
    await handle.writeFile(file.content);
  } catch (error) {
    // Half a text helps nobody, least of all on a full disk.
    if ((error as NodeJS.ErrnoException).syscall === "write") await rm(path, { force: true });
    throw error;
  }
  return { path, bytes: Buffer.byteLength(file.content) };
}

async function createIn(directory: string, path: string): Promise<FileHandle> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      await mkdir(directory, { recursive: true, mode: 0o700 });
      if ((await lstat(directory)).isSymbolicLink()) throw new Error(`spill-local: ${directory} is a symbolic link`);
      return await open(path, "wx", 0o600);
    } catch (error) {
      // A sweep, perhaps another process's, may remove the directory while it is still empty.
      if (!isGone(error) || attempt === MAX_ATTEMPTS) throw error;
    }
  }
}

export function isGone(error: unknown): boolean {
  return (error as NodeJS.ErrnoException).code === "ENOENT";
}
