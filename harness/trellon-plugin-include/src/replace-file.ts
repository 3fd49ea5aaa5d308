import fs from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { syncDirectory } from "@quorvane-ai/kiv-util-fs";

/** The file no longer holds what a write was based on. */
export class StaleWriteError extends Error {
  override readonly name = "StaleWriteError";
  readonly filename: string;

  constructor(filename: string) {
    super(`config file ${filename} was changed by somebody else since it was last read`);
    this.filename = filename;
  }
}

const RENAME_RETRIES = 8;
const RENAME_BACKOFF_MS = 20;
/** What a rename meets while another process holds the file for a moment, as virus scanners and indexers do. */
const TRANSIENT = new Set(["EACCES", "EBUSY", "EPERM"]);

/**
 * Replaces a file in one step, so that no reader sees half of it. A link stays one, and the file keeps its mode.
 *
 * @param count Tells the temporary files of one process apart.
 * @param expected The content that the file must still have; a missing file counts as empty.
 */
export async function replaceFile(filename: string, text: string, count: number, expected?: string): Promise<void> {
  const target = (await fs.realpath(filename).catch(ignoreMissing)) ?? filename;
  const mode = (await fs.stat(target).catch(ignoreMissing))?.mode;
  const temporary = join(dirname(target), `.${basename(target)}.${process.pid}.${count}.tmp`);
  try {
    await writeSynced(temporary, text, mode);
    await renameExpecting(temporary, target, expected);
  } catch (error) {
    await fs.rm(temporary, { force: true }).catch(() => {
      // The failure that led here is the one to report.
    });
    throw error;
  }
  await syncDirectory(dirname(target));
}

async function writeSynced(path: string, text: string, mode: number | undefined): Promise<void> {
  const file = await fs.open(path, "w", mode);
  try {
    // The mode asked for when opening is cut by the process's mask.
    if (mode !== undefined) await file.chmod(mode & 0o7777);
    await file.writeFile(text);
    await file.sync();
  } finally {
    await file.close();
  }
}

async function renameExpecting(from: string, to: string, expected: string | undefined): Promise<void> {
  for (let attempt = 0; ; attempt += 1) {
    if (expected !== undefined) {
      const current = await fs.readFile(to, "utf8").catch(ignoreMissing);
      if ((current ?? "") !== expected) throw new StaleWriteError(to);
    }
    try {
      await fs.rename(from, to);
      return;
    } catch (error) {
      if (attempt >= RENAME_RETRIES || !TRANSIENT.has(codeOf(error) ?? "")) throw error;
    }
    await sleep((attempt + 1) * RENAME_BACKOFF_MS);
  }
}

function ignoreMissing(error: unknown): undefined {
  if (codeOf(error) !== "ENOENT") throw error;
}

export function codeOf(error: unknown): string | undefined {
  return error instanceof Error && "code" in error ? String(error.code) : undefined;
}
