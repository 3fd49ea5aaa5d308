/*
 * Parks rows that the current key can't open in records_sealed_orphans, and puts them back once a
 * key opens the keycheck stored beside them. A parked row is its whole content as JSON, with cells
 * still sealed, so returning it needs no resealing. Both directions expect the orphan table to
 * exist and open no transaction themselves: RecordsSealer creates the table and runs them inside
 * its own, before it overwrites the old keycheck.
 */
import { aadOf, openCell, rowIdOf, SEP } from "./sealed-cells.ts";
import { existing, rowsOf, tableExists } from "./sealed-rows.ts";
import type { SealedTable } from "./sealed-tables.ts";
import type { SqlRow, SqlValue } from "./sql-driver.ts";
import type { SyncDb } from "./sync-db.ts";

interface Orphan {
  place: number;
  tbl: string;
  row: string;
}

/** Moves the rows that the key doesn't open out of their tables, to wait for the key that sealed them. */
export function setUnreadableAside(
  db: SyncDb,
  specs: readonly SealedTable[],
  { key, keycheck, atMs }: { key: Uint8Array; keycheck: string; atMs: number },
): number {
  const keep = db.prepare(
    "INSERT OR REPLACE INTO records_sealed_orphans (tbl, id, keycheck, row, at_ms) VALUES (?, ?, ?, ?, ?)",
  );
  let count = 0;
  for (const spec of existing(db, specs)) {
    const remove = db.prepare(`DELETE FROM "${spec.table}" WHERE rowid = ?`);
    for (const { _place, ...row } of rowsOf(db, spec.table)) {
      const id = rowIdOf(spec, row);
      // One unreadable cell is enough to move the whole row, its readable cells included.
      if (spec.cols.every((column) => opens(spec, key, aadOf(spec.table, id, column), row[column]))) continue;
      // The rowid at the end keeps rows apart whose key columns give the same text.
      keep.run(spec.table, `${id}${SEP}${_place}`, keycheck, rowText(row), atMs);
      remove.run(_place);
      count += 1;
    }
  }
  return count;
}

/** Brings back the rows whose key is here again. Where a row has taken the place meanwhile, that one stays. */
export function restoreOrphans(db: SyncDb, isOurs: (keycheck: string) => boolean): number {
  // Each distinct keycheck is tried once, however many rows wait under it.
  const keychecks = db.prepare<{ keycheck: string }>("SELECT DISTINCT keycheck FROM records_sealed_orphans").all();
  const orphans = db.prepare<Orphan>(
    "SELECT rowid AS place, tbl, row FROM records_sealed_orphans WHERE keycheck = ? ORDER BY rowid",
  );
  const remove = db.prepare("DELETE FROM records_sealed_orphans WHERE rowid = ?");
  let count = 0;
  for (const { keycheck } of keychecks.filter((entry) => isOurs(entry.keycheck))) {
    for (const { place, tbl, row } of orphans.all(keycheck)) {
      const hasTable = tableExists(db, tbl);
      const isBack = hasTable && insertRow(db, tbl, rowFrom(row));
      if (isBack) count += 1;
      if (isBack || !hasTable) remove.run(place);
    }
  }
  return count;
}

function opens(spec: SealedTable, key: Uint8Array, binding: string, cell: SqlValue | undefined): boolean {
  // Sealed cells are text, so null, numbers and bytes pass; unsealed text passes too, since
  // openCell returns it unchanged.
  return typeof cell !== "string" || openCell(spec, key, binding, cell) !== undefined;
}

function insertRow(db: SyncDb, table: string, row: SqlRow): boolean {
  const present = db.prepare<{ name: string }>("SELECT name FROM pragma_table_info(?)").all(table);
  // The table may have changed meanwhile: a stored column it no longer has is dropped, and one it
  // has gained gets its default.
  const columns = present.map(({ name }) => name).filter((name) => Object.hasOwn(row, name));
  const names = columns.map((name) => `"${name}"`).join(", ");
  const insert = db.prepare(
    `INSERT OR IGNORE INTO "${table}" (${names}) VALUES (${columns.map(() => "?").join(", ")})`,
  );
  // A row ignored over a conflict changes 0 rows, which gives false.
  return insert.run(...columns.map((name) => row[name] ?? null)).changes > 0;
}

/** A row as JSON, its bytes in a form that JSON has. */
function rowText(row: SqlRow): string {
  // Bytes 1, 2, 3 become {"base64":"AQID"}, the only object a cell can hold, so rowFrom knows
  // bytes by that.
  const cells = Object.entries(row).map(([name, value]) => [
    name,
    value instanceof Uint8Array ? { base64: Buffer.from(value).toString("base64") } : value,
  ]);
  return JSON.stringify(Object.fromEntries(cells));
}

function rowFrom(text: string): SqlRow {
  const row = JSON.parse(text) as Record<string, Exclude<SqlValue, Uint8Array | bigint> | { base64: string }>;
  return Object.fromEntries(
    Object.entries(row).map(([name, value]) => [
      name,
      typeof value === "object" && value !== null ? Buffer.from(value.base64, "base64") : value,
    ]),
  );
}
