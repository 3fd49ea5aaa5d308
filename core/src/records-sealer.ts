import type { DatabaseSync } from "node:sqlite";
import { compactDatabase } from "./compaction.ts";
import { aadOf, isSealedCell, openCell, rowIdOf, rowIdText, sealCell, type RowId } from "./sealed-cells.ts";
import { restoreOrphans, setUnreadableAside } from "./sealed-orphans.ts";
import { assertNoForeignKeys, tableExists, updateSealedCells } from "./sealed-rows.ts";
import type { SealedTable } from "./sealed-tables.ts";
import { openRecordText, sealRecordText } from "./sealed-text.ts";
import { SqlDriverError } from "./sql-error.ts";
import { syncDbFromSqliteConnection, type SyncDb, type SyncStatement } from "./sync-db.ts";

/** What opening a store found. */
export interface AtRestState {
  mode: "plaintext" | "encrypted";
  /** "moved": the file was sealed with another key, as after a copy from another machine. */
  key: "none" | "fresh" | "ok" | "moved";
  /** Rows whose plaintext was sealed. */
  migrated: number;
  /** Rows that were set aside, since the key doesn't open them. */
  orphaned: number;
  /** Rows that came back with their key. */
  restored: number;
}

export interface SealerOptions {
  /** 32 bytes. Without a key everything stays readable. */
  key?: Uint8Array | undefined;
  nowMs: () => number;
}

const KEY_LENGTH = 32;
export const KEYCHECK_AAD = "records key check";
const PLAINTEXT: AtRestState = { mode: "plaintext", key: "none", migrated: 0, orphaned: 0, restored: 0 };

/** Seals the cells of a store file that hold what people wrote. */
export class RecordsSealer {
  readonly state: AtRestState;
  private readonly database: DatabaseSync;
  private readonly db: SyncDb;
  private readonly specs: readonly SealedTable[];
  private key: Uint8Array | undefined;
  /** Gives another number whenever another connection has written to the file. */
  private readonly foreignWrites: SyncStatement<{ data_version: number }>;
  private checkedAt: number | undefined;

  constructor(database: DatabaseSync, specs: readonly SealedTable[], { key, nowMs }: SealerOptions) {
    this.database = database;
    this.db = syncDbFromSqliteConnection(database);
    this.specs = specs;
    this.key = key;
    this.foreignWrites = this.db.prepare("PRAGMA data_version");
    assertNoForeignKeys(this.db, specs);
    this.state = key ? this.recognise(key, nowMs()) : PLAINTEXT;
    if (key) this.finishCompaction();
  }

  /** The text to store for a value. */
  enc(table: string, id: RowId, column: string, value: unknown): string {
    return this.encText(table, id, column, JSON.stringify(value));
  }

  /** The same for a cell that holds plain text. */
  encText(table: string, id: RowId, column: string, text: string): string {
    const spec = this.specOf(table, column);
    if (!spec || !this.key) return text;
    this.assertInForce(this.key);
    return sealCell(spec, this.key, aadOf(table, rowIdText(id), column), text);
  }

  /** The stored value; nothing when the cell can't be opened. */
  dec(table: string, id: RowId, column: string, stored: string): unknown {
    const text = this.decText(table, id, column, stored);
    return text === undefined ? undefined : JSON.parse(text);
  }

  decText(table: string, id: RowId, column: string, stored: string): string | undefined {
    return openCell(this.specOf(table, column) ?? {}, this.key, aadOf(table, rowIdText(id), column), stored);
  }

  /** Writes the file anew. False when old pages of it had to stay. */
  compact(): boolean {
    return compactDatabase(this.database);
  }

  /** Gives up the rows that were set aside before this time: their key has not come back. */
  dropOrphans(beforeMs: number): void {
    if (!tableExists(this.db, "records_sealed_orphans")) return;
    this.db.prepare("DELETE FROM records_sealed_orphans WHERE at_ms < ?").run(beforeMs);
  }

  /** Seals everything that can be read with a new key, and gives the number of rows. */
  rekey(newKey: Uint8Array): number {
    assertKey(newKey);
    const resealed = this.db.transaction(() => {
      this.prepareTables();
      if (this.key) this.assertInForce(this.key);
      const count = this.sealWith(newKey, "all", (spec, binding, cell) => openCell(spec, this.key, binding, cell));
      this.remember("keycheck", sealRecordText(newKey, KEYCHECK_AAD, ""));
      this.remember("compaction", "due");
      return count;
    });
    this.key = newKey;
    this.finishCompaction();
    return resealed;
  }

  /** Somebody else may have sealed the file with a new key: what is still sealed with the old one would be lost. */
  private assertInForce(key: Uint8Array): void {
    const version = this.foreignWrites.get()?.data_version;
    if (version === this.checkedAt) return;
    if (openRecordText(key, KEYCHECK_AAD, this.recall("keycheck") ?? "") === undefined) {
      throw new SqlDriverError(
        "The file was sealed with another key meanwhile: open it again with that one.",
        "conflict",
      );
    }
    this.checkedAt = version;
  }

  private specOf(table: string, column: string): SealedTable | undefined {
    return this.specs.find((spec) => spec.table === table && spec.cols.includes(column));
  }

  private recognise(key: Uint8Array, atMs: number): AtRestState {
    assertKey(key);
    return this.db.transaction(() => {
      this.prepareTables();
      const keycheck = this.recall("keycheck");
      const isOurs = (check: string): boolean => openRecordText(key, KEYCHECK_AAD, check) !== undefined;
      const state = keycheck === undefined ? "fresh" : isOurs(keycheck) ? "ok" : "moved";
      const orphaned =
        keycheck !== undefined && state === "moved"
          ? setUnreadableAside(this.db, this.specs, { key, keycheck, atMs })
          : 0;
      const restored = restoreOrphans(this.db, isOurs);
      if (state !== "ok") this.remember("keycheck", sealRecordText(key, KEYCHECK_AAD, ""));
      const migrated = this.sealWith(key, "plaintext", (spec, _binding, cell) =>
        isSealedCell(spec, cell) ? undefined : cell,
      );
      if (migrated > 0) this.remember("compaction", "due");
      return { mode: "encrypted", key: state, migrated, orphaned, restored };
    });
  }

  /** Seals what `plainOf` gives of the cells, and counts the rows that changed. */
  private sealWith(
    key: Uint8Array,
    only: "all" | "plaintext",
    plainOf: (spec: SealedTable, binding: string, cell: string) => string | undefined,
  ): number {
    return updateSealedCells(this.db, this.specs, only, (spec, row, column, cell) => {
      const binding = aadOf(spec.table, rowIdOf(spec, row), column);
      const plain = plainOf(spec, binding, cell);
      return plain === undefined ? cell : sealCell(spec, key, binding, plain);
    });
  }

  /** A file whose plaintext was sealed still holds old pages of it, until it has been written anew. */
  private finishCompaction(): void {
    if (this.recall("compaction") === undefined) return;
    try {
      if (this.compact()) this.forget("compaction");
    } catch {
      // The disk is full, or another process is writing. Everything is sealed already, and the next start tries again.
    }
  }

  private prepareTables(): void {
    this.db.exec(`
      CREATE TABLE IF NOT EXISTS records_sealed_state (name TEXT PRIMARY KEY, value TEXT NOT NULL);
      CREATE TABLE IF NOT EXISTS records_sealed_orphans (
        tbl TEXT NOT NULL, id TEXT NOT NULL, keycheck TEXT NOT NULL, row TEXT NOT NULL, at_ms INTEGER NOT NULL,
        PRIMARY KEY (tbl, id, keycheck));`);
  }

  private recall(name: string): string | undefined {
    return this.db.prepare<{ value: string }>("SELECT value FROM records_sealed_state WHERE name = ?").get(name)?.value;
  }

  private remember(name: string, value: string): void {
    this.db.prepare("INSERT OR REPLACE INTO records_sealed_state (name, value) VALUES (?, ?)").run(name, value);
  }

  private forget(name: string): void {
    this.db.prepare("DELETE FROM records_sealed_state WHERE name = ?").run(name);
  }
}

function assertKey(key: Uint8Array): void {
  if (key.length !== KEY_LENGTH) throw new RangeError(`The at-rest key has ${key.length} bytes, not ${KEY_LENGTH}.`);
}
