/** A row as SQLite gives it: NULL where the record has no member. */
export type Cells<Item> = { [Name in keyof Item]-?: Exclude<Item[Name], undefined> | null };

export function withoutNulls<Item>(row: Cells<Item>): Item {
  return Object.fromEntries(Object.entries(row).filter(([, value]) => value !== null)) as Item;
}

/** An insert that replaces the other columns of a row with the same first column, which keeps its place in the order. */
export function upsertInto(table: string, columns: readonly string[]): string {
  const [key, ...others] = columns;
  return `INSERT INTO ${table} (${columns.join(", ")}) VALUES (${columns.map(() => "?").join(", ")})
    ON CONFLICT (${key}) DO UPDATE SET ${others.map((column) => `${column} = excluded.${column}`).join(", ")}`;
}

/** What SQLite takes for "no limit". */
export const ALL_ROWS = -1;
