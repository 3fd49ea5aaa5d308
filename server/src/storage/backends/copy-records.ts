/*
 * Copies a whole data store between SQL databases, table by table and page by page. The rows of a
 * table are hashed as they are sent, then read back from the target and hashed again, and the two
 * digests must agree. No transaction is opened here: callers wrap clearing and copying in one, so
 * that a failure halfway can be rolled back.
 */
import { createHash } from "node:crypto";
import type { SqlExecutor, SqlRow } from "@plenvaro/core";
import { columnsQuery } from "@plenvaro/core/sql";
import { collectionDdl } from "@plenvaro/data";

const PAGE = 500;
/** Every other table of the data store is a collection, and no collection's name begins with "_". */
const KEY_TABLES = ["_subject_keys", "_tombstones"];
const COLLECTION = /^[a-z][a-z0-9_]*$/;

/** Also the collections that no feature of this release declares. */
export async function tablesOf(database: SqlExecutor): Promise<string[]> {
  const query =
    database.dialect === "postgres"
      ? "SELECT table_name AS name FROM information_schema.tables WHERE table_schema = current_schema()"
      : "SELECT name FROM sqlite_schema WHERE type = 'table' AND substr(name, 1, 7) <> 'sqlite_'";
  const tables = await database.prepare<{ name: string }>(query).all();
  // The key tables are listed without looking for them, so they must exist. The pattern keeps out
  // other names with a leading underscore, such as the `_moves` marker of a move, which clearing
  // therefore leaves alone.
  return [...KEY_TABLES, ...tables.map(({ name }) => name).filter((name) => COLLECTION.test(name))];
}

export async function clearRecords(database: SqlExecutor): Promise<void> {
  for (const table of await tablesOf(database)) await database.exec(`DELETE FROM "${table}"`);
}

/** Copies keys, tombstones and records as they are stored into an empty data store, and compares. Gives the rows. */
export async function copyRecords(source: SqlExecutor, target: SqlExecutor, signal?: AbortSignal): Promise<number> {
  let count = 0;
  for (const table of await tablesOf(source)) {
    if (!KEY_TABLES.includes(table)) await target.exec(collectionDdl(table));
    const named = await source.prepare<{ name: string }>(columnsQuery(source.dialect)).all(table);
    const columns = named.map(({ name }) => name);
    const [sent, arrived] = [createHash("sha256"), createHash("sha256")];
    for await (const rows of pagesOf(source, table)) {
      signal?.throwIfAborted();
      await insert(target, table, columns, rows);
      for (const row of rows) sent.update(textOf(row, columns));
      count += rows.length;
    }
    // The digest depends on the order of the rows, so both databases have to sort the key alike.
    for await (const rows of pagesOf(target, table)) for (const row of rows) arrived.update(textOf(row, columns));
    if (sent.digest("hex") !== arrived.digest("hex")) throw new Error(`表 ${table} 复制过去之后和原来的不一样`);
  }
  return count;
}

/**
 * Each page starts after the last key of the one before: 1200 rows come as 500, 500 and 200, and a
 * fourth query, which finds nothing, ends the loop.
 */
async function* pagesOf(database: SqlExecutor, table: string): AsyncGenerator<SqlRow[]> {
  const key = KEY_TABLES.includes(table) ? "key_id" : "id";
  const ordered = `ORDER BY ${key} LIMIT ${PAGE}`;
  const next = database.prepare(`SELECT * FROM "${table}" WHERE ${key} > ? ${ordered}`);
  let rows = await database.prepare(`SELECT * FROM "${table}" ${ordered}`).all();
  while (rows.length > 0) {
    yield rows;
    rows = await next.all(rows.at(-1)?.[key] ?? null);
  }
}

async function insert(target: SqlExecutor, table: string, columns: string[], rows: SqlRow[]): Promise<void> {
  const names = columns.map((column) => `"${column}"`).join(", ");
  // A full page of a table with 4 columns binds 500 × 4 = 2000 values in one statement. Databases
  // cap that number, so `PAGE` can't grow freely.
  const places = rows.map(() => `(${columns.map(() => "?").join(", ")})`).join(", ");
  const values = rows.flatMap((row) => columns.map((column) => row[column] ?? null));
  await target.prepare(`INSERT INTO "${table}" (${names}) VALUES ${places}`).run(...values);
}

/** The same text whichever database the row was read from. */
function textOf(row: SqlRow, columns: string[]): string {
  const cells = columns.map((column) => row[column]);
  // JSON would write a Buffer and a plain Uint8Array differently, so bytes become hex first.
  return JSON.stringify(cells.map((cell) => (cell instanceof Uint8Array ? Buffer.from(cell).toString("hex") : cell)));
}
