import { existsSync } from "node:fs";
import type { DatabaseSync } from "node:sqlite";
import { brandRowsOf, quoted, readStore, sharedTablesOf, type RowRules, type SharedTable } from "../../backup/index.ts";

/** How many of the staged brand's rows have a primary key that another brand holds here. */
export function countCollisions(live: string, staged: string, rules: RowRules, workspace_id: string): number {
  if (!existsSync(live)) return 0;
  return readStore(live, (here) =>
    readStore(staged, (arriving) => {
      let count = 0;
      for (const table of keyedTables(here, rules)) {
        const sameKey = table.key.map((column) => `${quoted(column)} = ?`).join(" AND ");
        const taken = here.prepare(
          `SELECT 1 FROM ${quoted(table.table)} WHERE ${sameKey} AND (${table.keep}) IS NOT TRUE`,
        );
        for (const row of brandRowsOf(arriving, table, table.key.map(quoted).join(), workspace_id)) {
          if (taken.get({ ws: workspace_id }, ...table.key.map((column) => row[column] ?? null))) count += 1;
        }
      }
      return count;
    }),
  );
}

/** The ids of the brand's own records in a staged shared store. */
export function stagedIds(staged: string, rules: RowRules, workspace_id: string): string[] {
  return readStore(staged, (db) =>
    keyedTables(db, rules)
      .filter(({ key }) => key.join() === "id")
      .flatMap((table) => Array.from(brandRowsOf(db, table, "id", workspace_id), ({ id }) => id))
      .filter((id) => typeof id === "string"),
  );
}

/** Rows that brands have in common are meant to meet. A numbered row gets a new number, and is known by its `id`. */
function keyedTables(db: DatabaseSync, rules: RowRules): SharedTable[] {
  return sharedTablesOf(db, rules)
    .map((table) => {
      const { isNumbered, columns, key } = table;
      return isNumbered
        ? { ...table, key: columns.filter((column) => column === "id" && !key.includes(column)) }
        : table;
    })
    .filter(({ key, isCommon }) => key.length > 0 && !isCommon);
}
