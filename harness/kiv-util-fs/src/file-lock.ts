import { chmodSync, existsSync } from "node:fs";
import { dirname } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { HarnessError } from "@quorvane-ai/kiv-error";
import { sleep } from "@quorvane-ai/kiv-util-values";
import { ensureDirectory } from "./directory.ts";
import { realPathOf } from "./real-path.ts";

const DEFAULT_WAIT_MS = 30_000;
const SQLITE_BUSY = 5;

/** What nothing refers to is collected, and a collected database frees its lock: even work that hangs has to keep it. */
const held = new Set<SideFile>();

export interface FileLockOptions {
  /** How long to wait while another holder has the lock; 0 tries once. */
  waitMs?: number;
  /** Gives up the wait. It has no hold on what runs under the lock. */
  signal?: AbortSignal;
}

export interface FileLock {
  release(): void;
}

export class FileLockError extends HarnessError {
  declare readonly code: "LOCK_BUSY" | "LOCK_FAILED";
}

/** Runs an operation while holding the exclusive lock of a path, which needn't exist. */
export async function withFileLock<T>(
  path: string,
  operation: () => T | Promise<T>,
  options: FileLockOptions = {},
): Promise<T> {
  const lock = await acquireFileLock(path, options);
  try {
    return await operation();
  } finally {
    lock.release();
  }
}

/**
 * Takes the lock of a path against every other holder, in this process and in others.
 *
 * The lock is an open SQLite transaction on the empty file `<path>.lock`: the system frees it when its holder dies,
 * however that happens. The file stays, because removing it would let two holders lock two files of one name. Nothing
 * else in a process may open it: closing any handle on a file drops the locks that the process has on it.
 */
export async function acquireFileLock(path: string, options: FileLockOptions = {}): Promise<FileLock> {
  options.signal?.throwIfAborted();
  const target = await realPathOf(path);
  // Private, because what is locked may be private too; whoever wants others to read creates the directory first.
  await ensureDirectory(dirname(target), 0o700);
  const sideFile = new SideFile(`${target}.lock`);
  try {
    await lock(sideFile, path, options);
  } catch (error) {
    sideFile.close();
    throw error;
  }
  return { release: () => sideFile.close() };
}

/**
 * The same lock, for whoever takes it again and again: its side file stays open until `close`, which saves most of the
 * time. The path has to be the file's real one, in a directory that exists.
 */
export class StandingFileLock {
  private readonly path: string;
  private readonly sideFile: SideFile;

  constructor(path: string) {
    this.path = path;
    this.sideFile = new SideFile(`${path}.lock`);
  }

  async run<T>(operation: () => T | Promise<T>, options: FileLockOptions = {}): Promise<T> {
    options.signal?.throwIfAborted();
    await lock(this.sideFile, this.path, options);
    try {
      return await operation();
    } finally {
      this.sideFile.unlock();
    }
  }

  close(): void {
    this.sideFile.close();
  }
}

async function lock(sideFile: SideFile, path: string, { waitMs = DEFAULT_WAIT_MS, signal }: FileLockOptions) {
  const giveUpAt = performance.now() + waitMs;
  while (!sideFile.tryToLock()) {
    const left = giveUpAt - performance.now();
    if (left <= 0) throw new FileLockError(`${path} is in use: another process or task holds its lock`, "LOCK_BUSY");
    // Waiters that tried in step would keep meeting the same holder.
    await sleep(Math.min(left, 5 + Math.random() * 20), signal);
  }
}

class SideFile {
  private readonly path: string;
  private readonly database: DatabaseSync;

  constructor(path: string) {
    this.path = path;
    try {
      const isNew = !existsSync(path);
      this.database = new DatabaseSync(path, { timeout: 0 });
      if (isNew) chmodSync(path, 0o600);
      // Nothing is ever written: no journal file is needed beside it.
      this.database.exec("PRAGMA journal_mode = MEMORY");
    } catch (error) {
      throw this.failure(error);
    }
  }

  tryToLock(): boolean {
    try {
      if (this.database.isTransaction) return false;
      this.database.exec("BEGIN IMMEDIATE");
      held.add(this);
      return true;
    } catch (error) {
      if ((error as { errcode?: number }).errcode === SQLITE_BUSY) return false;
      throw this.failure(error);
    }
  }

  unlock(): void {
    if (this.database.isOpen) this.database.exec("ROLLBACK");
    held.delete(this);
  }

  close(): void {
    if (this.database.isOpen) this.database.close();
    held.delete(this);
  }

  private failure(cause: unknown): FileLockError {
    return new FileLockError(`can't lock with ${this.path}: ${(cause as Error).message}`, "LOCK_FAILED", { cause });
  }
}
