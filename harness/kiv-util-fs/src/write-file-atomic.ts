import { randomUUID } from "node:crypto";
import fs from "node:fs/promises";
import { dirname, join } from "node:path";
import { sleep } from "@quorvane-ai/kiv-util-values";
import { ensureDirectory, syncDirectory } from "./directory.ts";
import { realPathOf } from "./real-path.ts";

export interface WriteOptions {
  /** The file's mode; without it a file keeps the mode it had. */
  mode?: number;
  /** The mode of directories that have to be created. */
  dirMode?: number;
  /** Names the temporary file beside the real one, and never twice the same while the process lives. Random without it. */
  stagedName?: (path: string) => string;
  /** Asked with the file's real path right before each attempt to replace it. By failing, it keeps the file as it is. */
  check?: (path: string) => void | Promise<void>;
}

const REPLACE_RETRIES = 8;
const REPLACE_BACKOFF_MS = 20;
/** What replacing a file meets while another process holds it for a moment, as virus scanners and indexers do. */
const TRANSIENT = new Set(["EACCES", "EBUSY", "EPERM"]);

/**
 * Replaces a file's content in one step: a reader, or a crash, finds the old content or the new one. When it settles,
 * the new content survives a power cut. A link stays a link; the file it leads to is replaced.
 */
export async function writeFileAtomic(
  path: string,
  content: string | Uint8Array,
  options: WriteOptions = {},
): Promise<void> {
  const target = await realPathOf(path);
  const directory = dirname(target);
  await ensureDirectory(directory, options.dirMode);
  const mode = options.mode ?? (await modeOf(target));
  const staged = join(directory, options.stagedName?.(target) ?? `.${randomUUID()}.tmp`);
  try {
    // A process that crashed may have left a file of that name.
    if (options.stagedName) await fs.rm(staged, { force: true });
    await writeDurably(staged, content, mode);
    await replace(target, staged, options.check);
  } catch (error) {
    await fs.rm(staged, { force: true }).catch(() => {
      // The failure that led here is the one to report.
    });
    throw error;
  }
  await syncDirectory(directory);
}

async function replace(target: string, staged: string, check: WriteOptions["check"]): Promise<void> {
  for (let attempt = 0; ; attempt += 1) {
    await check?.(target);
    try {
      await fs.rename(staged, target);
      return;
    } catch (error) {
      if (attempt >= REPLACE_RETRIES || !TRANSIENT.has(String((error as NodeJS.ErrnoException).code))) throw error;
    }
    await sleep((attempt + 1) * REPLACE_BACKOFF_MS);
  }
}

async function modeOf(path: string): Promise<number | undefined> {
  try {
    return (await fs.stat(path)).mode & 0o7777;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw error;
  }
}

async function writeDurably(path: string, content: string | Uint8Array, mode: number | undefined): Promise<void> {
  const file = await fs.open(path, "wx", mode);
  try {
    // The process's own mask may have taken bits away.
    if (mode !== undefined) await file.chmod(mode);
    await file.writeFile(content);
    await file.sync();
  } finally {
    await file.close();
  }
}
