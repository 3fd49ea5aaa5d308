import { DatabaseSync } from "node:sqlite";
import { tableExists } from "./sealed-rows.ts";
import { syncDbFromSqliteConnection } from "./sync-db.ts";

/** Whether a store was ever opened with a key. It changes nothing, and is for a file that this process hasn't open. */
export function isSealedStoreFile(path: string): boolean {
  using database = new DatabaseSync(path, { readOnly: true });
  const db = syncDbFromSqliteConnection(database);
  if (!tableExists(db, "records_sealed_state")) return false;
  return db.prepare("SELECT 1 FROM records_sealed_state WHERE name = 'keycheck'").get() !== undefined;
}
