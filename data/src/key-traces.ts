import { query, type SqlWork } from "./sql-work.ts";

// A key that was emptied or wrapped leaves its bytes in places that the database no longer uses. Its row says so in
// `traces` until they are gone, so that a clean-up that failed or was cut off is made up for.

export function* hasTraces(): SqlWork<boolean> {
  return (yield* query("SELECT 1 FROM _subject_keys WHERE traces = 1 LIMIT 1")).length > 0;
}

/** Pages that SQLite rearranged keep old bytes even with `secure_delete`; those of a dropped table don't. */
export function* writeSqliteTableAnew(): SqlWork<void> {
  const [table] = yield* query<{ sql: string }>("SELECT sql FROM sqlite_schema WHERE name = '_subject_keys'");
  if (!table) return;
  yield* query("ALTER TABLE _subject_keys RENAME TO _old_subject_keys");
  yield* query(table.sql);
  yield* query("INSERT INTO _subject_keys SELECT * FROM _old_subject_keys");
  yield* query("DROP TABLE _old_subject_keys");
}

/** After the table was written anew. Old pages have to stay for as long as somebody reads them. */
export function* dropOldSqlitePages(): SqlWork<void> {
  const [checkpoint] = yield* query<{ busy: number }>("PRAGMA wal_checkpoint(TRUNCATE)");
  if (checkpoint?.busy === 0) yield* forgetTraces();
}

/** Old versions of a row stay in the table's file until it is written anew. */
export function* writePostgresTableAnew(): SqlWork<void> {
  yield* query("VACUUM FULL _subject_keys");
  yield* forgetTraces();
}

function* forgetTraces(): SqlWork<void> {
  yield* query("UPDATE _subject_keys SET traces = 0 WHERE traces = 1");
}
