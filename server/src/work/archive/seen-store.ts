/*
 * Keeps one time per person and matter in SQLite, through two statements prepared when the store
 * is created.
 */
import type { Migration, Store } from "@plenvaro/core";

export const SEEN_FILE = "work-seen.sqlite";

export const SEEN_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `CREATE TABLE matters_seen (
      person_id TEXT NOT NULL, matter_id TEXT NOT NULL, at TEXT NOT NULL, PRIMARY KEY (person_id, matter_id)) WITHOUT ROWID`,
  },
];

/** When each person last looked at a matter. */
export function createSeenStore(file: Store) {
  // The primary key is the pair, so a repeated look replaces the row. The last write wins, even
  // with an earlier time.
  const put = file.prepare("INSERT OR REPLACE INTO matters_seen (person_id, matter_id, at) VALUES (?, ?, ?)");
  const find = file.prepare<{ at: string }>("SELECT at FROM matters_seen WHERE person_id = ? AND matter_id = ?");
  return {
    markSeen: (person_id: string, matter_id: string, at: string): void => void put.run(person_id, matter_id, at),
    // Undefined means that this person never looked at the matter.
    seenAt: (person_id: string, matter_id: string): string | undefined => find.get(person_id, matter_id)?.at,
  };
}
