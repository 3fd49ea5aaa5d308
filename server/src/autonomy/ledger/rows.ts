import type { SqlRow } from "@plenvaro/core";

type Cell = string | number | null;

/** The members of a record in the order of the columns. */
export function cellsOf<Item>(record: Item, columns: readonly (keyof Item)[]): Cell[] {
  return columns.map((column) => {
    const value = record[column] ?? null;
    return typeof value === "boolean" ? Number(value) : (value as Cell);
  });
}

/** Writes a whole row, in place of one with the same key. */
export function replaceInto(table: string, columns: readonly string[]): string {
  return `INSERT OR REPLACE INTO ${table} (${columns.join(", ")}) VALUES (${columns.map(() => "?").join(", ")})`;
}

export function withoutNulls(row: SqlRow): SqlRow {
  return Object.fromEntries(Object.entries(row).filter(([, value]) => value !== null));
}
