import type { SqlDialect } from "./sql-driver.ts";

// Dialect-specific SQL that translating a finished statement can't give. The arguments are a store's own names and
// expressions, never outside input.

/** Writes a row, or all of its columns anew where one with the same keys exists. */
export function upsert(table: string, keys: readonly string[], columns: readonly string[]): string {
  const all = [...keys, ...columns];
  const updates = columns.map((column) => `"${column}" = excluded."${column}"`).join(", ");
  return `INSERT INTO "${table}" (${all.map((column) => `"${column}"`).join(", ")})
    VALUES (${all.map(() => "?").join(", ")})
    ON CONFLICT (${keys.map((key) => `"${key}"`).join(", ")}) DO ${updates === "" ? "NOTHING" : `UPDATE SET ${updates}`}`;
}

/** A member of a JSON object that is stored as text, as text. */
export function jsonExtract(dialect: SqlDialect, expression: string, member: string): string {
  return dialect === "postgres" ? `(${expression})::jsonb ->> '${member}'` : `(${expression}) ->> '${member}'`;
}

/** The entries of a JSON list that is stored as text, to select from: `entry.value` is each of them as text. */
export function jsonEntries(dialect: SqlDialect, expression: string): string {
  return dialect === "postgres"
    ? `jsonb_array_elements_text((${expression})::jsonb) AS entry (value)`
    : `json_each(${expression}) AS entry`;
}

/** Lists the names of the columns of a table, whose name is the parameter. */
export function columnsQuery(dialect: SqlDialect): string {
  return dialect === "postgres"
    ? `SELECT column_name AS name FROM information_schema.columns
       WHERE table_schema = current_schema() AND table_name = ? ORDER BY ordinal_position`
    : "SELECT name FROM pragma_table_info(?)";
}
