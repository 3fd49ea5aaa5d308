import type { DatabaseSync } from "node:sqlite";
import { syncDbFromSqliteConnection } from "./sync-db.ts";

/**
 * Writes a database file anew, so that nothing is left in it of what was deleted or sealed: pages that SQLite
 * rearranged keep old bytes even with `secure_delete`. False when somebody still reads old pages, which had to stay.
 */
export function compactDatabase(connection: DatabaseSync): boolean {
  const db = syncDbFromSqliteConnection(connection);
  db.exec("VACUUM");
  return db.prepare<{ busy: number }>("PRAGMA wal_checkpoint(TRUNCATE)").get()?.busy === 0;
}
