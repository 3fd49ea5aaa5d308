import type { DatabaseSync, SQLInputValue } from "node:sqlite";
import type { FeatureFile } from "../../assembly/feature.ts";
import { hasTable, quoted } from "./store-file.ts";

export type RowRules = FeatureFile["brandRows"];

/** One table of a shared store, of which rows go with a brand. */
export interface SharedTable {
  table: string;
  /** The condition over `:ws` that selects them. */
  keep: string;
  /** Other brands may use the same rows. */
  isCommon: boolean;
  indexOf: string | undefined;
  columns: string[];
  key: string[];
  /** Its key is the rowid, which each store counts for itself. */
  isNumbered: boolean;
}

/** The tables with records, full-text tables among them. Neither bookkeeping nor the insides of a full-text table. */
export function tablesOf(db: DatabaseSync): { name: string; isVirtual: boolean }[] {
  const rows = db.prepare("SELECT name, type FROM pragma_table_list WHERE schema = 'main' ORDER BY name").all();
  return rows
    .filter(({ type }) => type === "table" || type === "virtual")
    .map(({ name, type }) => ({ name: String(name), isVirtual: type === "virtual" }))
    .filter(({ name }) => !/^(?:sqlite_|_migrations$|records_sealed_)/.test(name));
}

/** Each comes after the tables that its condition may look at. */
export function sharedTablesOf(db: DatabaseSync, rules: RowRules = {}): SharedTable[] {
  if (rules === false) return [];
  const present = tablesOf(db).map(({ name }) => name);
  const unnamed = present.filter((name) => !Object.hasOwn(rules, name));
  const tables: SharedTable[] = [];
  for (const table of [...unnamed, ...Object.keys(rules).filter((name) => present.includes(name))]) {
    const shape = shapeOf(db, table);
    const byColumn = shape.columns.includes("workspace_id") && "workspace_id = :ws";
    const rule = unnamed.includes(table) ? byColumn : rules[table];
    const add = (keep: string, more?: Partial<SharedTable>) =>
      tables.push({ table, keep, isCommon: false, indexOf: undefined, ...shape, ...more });
    if (!rule) continue;
    if (typeof rule === "string") add(rule);
    else if ("common" in rule) add(rule.common, { isCommon: true });
    else if ("recordIn" in rule) add([rule.own, ...namingRecords(tables, rule.recordIn)].join(" OR "));
    else {
      const indexed = tables.find((earlier) => earlier.table === rule.indexOf);
      if (indexed) add(`rowid IN (SELECT rowid FROM ${quoted(indexed.table)} WHERE ${indexed.keep})`, rule);
    }
  }
  return tables;
}

function namingRecords(tables: readonly SharedTable[], column: string): string[] {
  return tables
    .filter(({ key }) => key.join() === "id")
    .map(({ table, keep }) => {
      const prefix = `'${table.replaceAll("'", "''")}:'`;
      return `${quoted(column)} IN (SELECT ${prefix} || id FROM ${quoted(table)} WHERE ${keep})`;
    });
}

function shapeOf(db: DatabaseSync, table: string): Pick<SharedTable, "columns" | "key" | "isNumbered"> {
  const columns = db.prepare("SELECT name, type, pk FROM pragma_table_info(?) ORDER BY pk").all(table);
  const key = columns.filter(({ pk }) => pk);
  return {
    columns: columns.map(({ name }) => String(name)),
    key: key.map(({ name }) => String(name)),
    isNumbered: key.length === 1 && String(key[0]?.type).toUpperCase() === "INTEGER",
  };
}

/** These columns of the brand's rows, in the order in which the rows were written: many a list relies on it. */
export function brandRowsOf(db: DatabaseSync, { table, keep }: SharedTable, columns: string, workspace_id: string) {
  if (!hasTable(db, table)) return [];
  const hasRowid = db.prepare("SELECT wr FROM pragma_table_list(?)").get(table)?.wr === 0;
  const select = db.prepare(
    `SELECT ${columns} FROM ${quoted(table)} WHERE ${keep} ${hasRowid ? "ORDER BY rowid" : ""}`,
  );
  select.setReadBigInts(true);
  return select.iterate({ ws: workspace_id });
}

/** Empties the copy of a shared store of all but one brand's rows. */
export function keepBrand(copy: DatabaseSync, rules: RowRules, workspace_id: string): void {
  const shared = sharedTablesOf(copy, rules);
  for (const { table, keep } of shared) {
    copy.prepare(`DELETE FROM ${quoted(table)} WHERE (${keep}) IS NOT TRUE`).run({ ws: workspace_id });
  }
  const isShared = (name: string): boolean => shared.some(({ table }) => table === name);
  const tables = tablesOf(copy);
  for (const { name } of tables.filter(({ name, isVirtual }) => !isVirtual && !isShared(name))) {
    copy.exec(`DELETE FROM ${quoted(name)}`);
  }
  for (const { name } of tables.filter(({ isVirtual }) => isVirtual)) clearIndex(copy, name, isShared(name));
  if (hasTable(copy, "records_sealed_orphans")) copy.exec("DELETE FROM records_sealed_orphans");
}

/** For a full-text table that keeps no text of its own: the table that does, or "" where none does. */
export function indexContentOf(db: DatabaseSync, name: string): string | undefined {
  const sql = String(db.prepare("SELECT sql FROM sqlite_master WHERE name = ?").get(name)?.sql);
  return /^CREATE VIRTUAL .*?\bcontent\s*=\s*['"]?(\w*)/is.exec(sql)?.[1];
}

/** A full-text index keeps the words of deleted rows until it is built again. */
function clearIndex(copy: DatabaseSync, name: string, isFiltered: boolean): void {
  const command = (word: string) => copy.prepare(`INSERT INTO ${quoted(name)} (${quoted(name)}) VALUES (?)`).run(word);
  const content = indexContentOf(copy, name);
  if (content === undefined && !isFiltered) copy.exec(`DELETE FROM ${quoted(name)}`);
  command(content === "" ? "delete-all" : "rebuild");
}

/**
 * Puts the brand's rows of `staged` in place of those in `target`, and takes no others. A key that another brand holds
 * fails it: nothing of that brand's is ever replaced.
 */
export function replaceBrand(target: DatabaseSync, staged: DatabaseSync, rules: RowRules, workspace_id: string): void {
  const tables = sharedTablesOf(target, rules);
  const newRowids = new Map<string, Map<unknown, number | bigint>>();
  for (const { indexOf } of tables) if (indexOf !== undefined) newRowids.set(indexOf, new Map());

  target.exec("BEGIN");
  const restorePlace = keepPlaceAmongBrands(target, workspace_id);
  for (const { table, keep } of tables.filter(({ isCommon }) => !isCommon).toReversed()) {
    target.prepare(`DELETE FROM ${quoted(table)} WHERE ${keep}`).run({ ws: workspace_id });
  }
  for (const shared of tables) {
    const { table, indexOf, isCommon, isNumbered, key } = shared;
    const columns = shared.columns.filter((column) => !isNumbered || !key.includes(column));
    const written = [...columns.map(quoted), ...(indexOf === undefined ? [] : ["rowid"])];
    const insert = target.prepare(
      `INSERT ${isCommon ? "OR IGNORE" : ""} INTO ${quoted(table)} (${written.join()})
       VALUES (${written.map(() => "?").join()})`,
    );
    const needsRowid = indexOf !== undefined || newRowids.has(table);
    const read = [...columns.map(quoted), ...(needsRowid ? ["rowid AS _place"] : [])].join();
    for (const row of brandRowsOf(staged, shared, read, workspace_id)) {
      if (!isCommon) assertOwn(table, row.json, workspace_id);
      const values: SQLInputValue[] = columns.map((column) => row[column] ?? null);
      if (indexOf !== undefined) values.push(newRowids.get(indexOf)?.get(row._place) ?? null);
      const { lastInsertRowid } = insert.run(...values);
      newRowids.get(table)?.set(row._place, lastInsertRowid);
    }
  }
  restorePlace();
  target.exec("COMMIT");
}

/** The brands are listed by rowid, and a company's first one gives the others their settings. */
function keepPlaceAmongBrands(db: DatabaseSync, id: string): () => void {
  const place = hasTable(db, "workspaces") && db.prepare("SELECT rowid FROM workspaces WHERE id = ?").get(id)?.rowid;
  return () => {
    if (place) db.prepare("UPDATE workspaces SET rowid = ? WHERE id = ?").run(place, id);
  };
}

/** The columns only serve to find a record. What the server then believes is its JSON. */
function assertOwn(table: string, json: unknown, workspace_id: string): void {
  if (typeof json !== "string" || !json.startsWith("{", json.search(/\S/))) return;
  const record = JSON.parse(json) as { id?: unknown; workspace_id?: unknown };
  const owner = table === "workspaces" ? record.id : (record.workspace_id ?? workspace_id);
  if (owner !== workspace_id) throw new Error(`${table} 里有别的品牌的记录`);
}
