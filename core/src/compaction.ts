import type { DatabaseSync } from "node:sqlite";
import { syncDbFromSqliteConnection } from "./sync-db.ts";

/**
 * Writes a database file anew, so that nothing is left in it of what was deleted or sealed: pages that SQLite
 * rearranged keep old bytes even with `secure_delete`. False when some of the old pages had to stay.
 */
export function compactDatabase(connection: DatabaseSync): boolean {
  syncDbFromSqliteConnection(connection).exec("VACUUM");
  return emptyWriteAheadLog(connection);
}

/** False when somebody still reads old pages, which therefore had to stay. */
export function emptyWriteAheadLog(connection: DatabaseSync): boolean {
  const db = syncDbFromSqliteConnection(connection);
  return db.prepare<{ busy: number }>("PRAGMA wal_checkpoint(TRUNCATE)").get()?.busy === 0;
}
