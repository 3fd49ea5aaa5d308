import { existsSync, rmSync, statSync } from "node:fs";
import { DatabaseSync } from "node:sqlite";

const BUSY_MS = 5_000;

/**
 * Reads a store that a server may have open. Nothing but SQLite may open such a file: closing any other descriptor of
 * it would drop the process's locks.
 */
export function readStore<Result>(path: string, read: (db: DatabaseSync) => Result): Result {
  using db = new DatabaseSync(path, { readOnly: true, timeout: BUSY_MS });
  return read(db);
}

/** Gives nothing where the file or the table is missing. */
export function readTable<Result>(path: string, table: string, read: (db: DatabaseSync) => Result): Result | undefined {
  return existsSync(path) ? readStore(path, (db) => (hasTable(db, table) ? read(db) : undefined)) : undefined;
}

/** For a copy, which nobody else has open. It stays one file, and what is deleted in it is overwritten. */
export function openCopy(path: string): DatabaseSync {
  const db = new DatabaseSync(path, { enableForeignKeyConstraints: false });
  try {
    db.exec("PRAGMA journal_mode = DELETE; PRAGMA secure_delete = ON");
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}

export function hasTable(db: DatabaseSync, table: string): boolean {
  return db.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?").get(table) !== undefined;
}

export function quoted(identifier: string): string {
  return `"${identifier.replaceAll('"', '""')}"`;
}

/** The highest migration that was applied. */
export function schemaVersionOf(path: string): number {
  try {
    const row = readTable(path, "_migrations", (db) => db.prepare("SELECT max(version) AS v FROM _migrations").get());
    return Number(row?.v ?? 0);
  } catch {
    // A damaged store is for the backup or the migration to fail on, which say more.
    return 0;
  }
}

/** For a file that no server has open. It leaves no side files that weren't there. */
export function validSqlite(path: string): boolean {
  if (!existsSync(path)) return false;
  const [shm, wal] = [`${path}-shm`, `${path}-wal`];
  const [hadShm, hadWal] = [existsSync(shm), existsSync(wal)];
  try {
    return readStore(path, (db) => db.prepare("PRAGMA quick_check").get()?.quick_check === "ok");
  } catch {
    // Not being a database is the answer.
    return false;
  } finally {
    if (!hadShm) rmSync(shm, { force: true });
    if (!hadWal && statSync(wal, { throwIfNoEntry: false })?.size === 0) rmSync(wal);
  }
}
