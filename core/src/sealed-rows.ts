import { SEALED_KEY } from "./sealed-cells.ts";
import type { SealedTable } from "./sealed-tables.ts";
import { RECORDS_SEALED_PREFIX } from "./sealed-text.ts";
import type { SqlRow } from "./sql-driver.ts";
import { SqlDriverError } from "./sql-error.ts";
import type { SyncDb } from "./sync-db.ts";

const PAGE = 500;

/** A row of any table, under a name for its place that no column has. */
export type PlacedRow = SqlRow & { _place: number };

/** The rows of a table, a page at a time: a store can be larger than the memory. */
export function* rowsOf(db: SyncDb, table: string, condition = "TRUE"): Generator<PlacedRow> {
  const page = db.prepare<PlacedRow>(
    `SELECT rowid AS _place, * FROM "${table}" WHERE rowid > ? AND (${condition}) ORDER BY rowid LIMIT ${PAGE}`,
  );
  let rows: PlacedRow[];
  let last = Number.MIN_SAFE_INTEGER;
  do {
    rows = page.all(last);
    yield* rows;
    last = rows.at(-1)?._place ?? last;
  } while (rows.length === PAGE);
}

/** Writes what `next` makes of each listed cell that holds text, and gives the number of rows that changed. */
export function updateSealedCells(
  db: SyncDb,
  specs: readonly SealedTable[],
  only: "all" | "plaintext",
  next: (spec: SealedTable, row: SqlRow, column: string, cell: string) => string,
): number {
  let changed = 0;
  for (const spec of existing(db, specs)) {
    const assignments = spec.cols.map((column) => `"${column}" = ?`).join(", ");
    const update = db.prepare(`UPDATE "${spec.table}" SET ${assignments} WHERE rowid = ?`);
    for (const row of rowsOf(db, spec.table, only === "all" ? "TRUE" : holdsPlaintext(spec))) {
      const cells = spec.cols.map((column) => {
        const cell = row[column] ?? null;
        return typeof cell === "string" ? next(spec, row, column, cell) : cell;
      });
      if (cells.every((cell, index) => cell === (row[spec.cols[index] ?? ""] ?? null))) continue;
      update.run(...cells, row._place);
      changed += 1;
    }
  }
  return changed;
}

/** Lets SQLite pass over what is sealed already, which at most starts is everything. */
function holdsPlaintext({ cols, hide, prefix = RECORDS_SEALED_PREFIX }: SealedTable): string {
  const conditions = cols.map((column) =>
    hide
      ? `CASE WHEN json_valid("${column}") THEN json_type("${column}", '$."${SEALED_KEY}"') IS NULL END`
      : `substr("${column}", 1, ${prefix.length}) <> '${prefix}'`,
  );
  return conditions.join(" OR ");
}

export function existing(db: SyncDb, specs: readonly SealedTable[]): SealedTable[] {
  return specs.filter(({ table }) => tableExists(db, table));
}

export function tableExists(db: SyncDb, table: string): boolean {
  return db.prepare("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?").get(table) !== undefined;
}

/** Rows are set aside and brought back: a foreign key would refuse that, or delete what hangs on them. */
export function assertNoForeignKeys(db: SyncDb, specs: readonly SealedTable[]): void {
  const keys = db.prepare<{ source: string; target: string }>(`
    SELECT schema.name AS source, reference."table" AS target
    FROM sqlite_schema AS schema, pragma_foreign_key_list(schema.name) AS reference
    WHERE schema.type = 'table'`);
  for (const { source, target } of keys.all()) {
    if (specs.some(({ table }) => table === source || table === target)) {
      const message = `The foreign key "${source}" → "${target}" touches a sealed table, which can't have any.`;
      throw new SqlDriverError(message, "invalid_input");
    }
  }
}
