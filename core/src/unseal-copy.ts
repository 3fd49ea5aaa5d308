import type { DatabaseSync } from "node:sqlite";
import { aadOf, isSealedCell, openCell, rowIdOf } from "./sealed-cells.ts";
import { updateSealedCells } from "./sealed-rows.ts";
import type { SealedTable } from "./sealed-tables.ts";
import { syncDbFromSqliteConnection } from "./sync-db.ts";

/**
 * Turns the copy of a store file back into plain text, as far as the key opens it, and gives the number of cells. The
 * ciphertext is gone from the file once it has been vacuumed.
 */
export function unsealCopy(copy: DatabaseSync, specs: readonly SealedTable[], key: Uint8Array): number {
  const db = syncDbFromSqliteConnection(copy);
  let opened = 0;
  db.transaction(() =>
    updateSealedCells(db, specs, "all", (spec, row, column, cell) => {
      if (!isSealedCell(spec, cell)) return cell;
      const plain = openCell(spec, key, aadOf(spec.table, rowIdOf(spec, row), column), cell);
      if (plain !== undefined) opened += 1;
      return plain ?? cell;
    }),
  );
  return opened;
}
