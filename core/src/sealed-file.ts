import { DatabaseSync } from "node:sqlite";
import { KEYCHECK_AAD } from "./records-sealer.ts";
import { tableExists } from "./sealed-rows.ts";
import { openRecordText } from "./sealed-text.ts";
import { syncDbFromSqliteConnection } from "./sync-db.ts";

/**
 * Whether a store is sealed with this key, or else with any. It changes nothing, and is for a file that this process
 * hasn't open.
 */
export function isSealedStoreFile(path: string, key?: Uint8Array): boolean {
  using database = new DatabaseSync(path, { readOnly: true });
  const db = syncDbFromSqliteConnection(database);
  if (!tableExists(db, "records_sealed_state")) return false;
  const check = db.prepare<{ value: string }>("SELECT value FROM records_sealed_state WHERE name = 'keycheck'").get();
  return check !== undefined && (!key || openRecordText(key, KEYCHECK_AAD, check.value) !== undefined);
}
