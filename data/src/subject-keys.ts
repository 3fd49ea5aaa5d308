import { randomBytes } from "node:crypto";
import { openBytes, sealBytes, type Clock, type Migration } from "@plenvaro/core";
import { DataError } from "./data-error.ts";
import { DATA_KEY_ENV } from "./data-key.ts";
import { query, type SqlWork } from "./sql-work.ts";

/** Records that a key was destroyed. It outlives the key, so that a restored backup can lose it again. */
export interface Tombstone {
  payload: { key_id: string; destroyed_at: string };
  [member: string]: unknown;
}

export interface KeyringOptions {
  /** Wraps the stored keys. */
  rootKey?: Uint8Array | undefined;
  clock: Clock;
}

/** `traces` is 1 while the file may still hold bytes of a key in places that it no longer uses. */
export const KEYRING_MIGRATIONS: Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE _subject_keys (
        key_id TEXT PRIMARY KEY,
        key BLOB,
        wrapped INTEGER NOT NULL,
        created_at TEXT NOT NULL,
        destroyed_at TEXT,
        traces INTEGER NOT NULL DEFAULT 0
      );
      CREATE TABLE _tombstones (key_id TEXT PRIMARY KEY, destroyed_at TEXT NOT NULL, event TEXT NOT NULL);`,
  },
];

const KEY_LENGTH = 32;

/** A key for each data subject. It is made on first use, and once destroyed it never comes back. */
export class SubjectKeys {
  private readonly rootKey: Uint8Array | undefined;
  private readonly clock: Clock;

  constructor({ rootKey, clock }: KeyringOptions) {
    this.rootKey = rootKey;
    this.clock = clock;
  }

  *find(subject: string): SqlWork<Buffer | undefined> {
    const [row] = yield* query<{ key: Uint8Array | null; wrapped: number }>(
      "SELECT key, wrapped FROM _subject_keys WHERE key_id = ?",
      subject,
    );
    if (!row?.key) return undefined;
    if (Number(row.wrapped) === 0) return Buffer.from(row.key);
    const key = this.rootKey && openBytes(this.rootKey, subject, row.key);
    if (key) return key;
    throw new DataError(`The key of ${subject} doesn't open: ${DATA_KEY_ENV} is missing or changed.`, "backend_error");
  }

  *findOrCreate(subject: string): SqlWork<Buffer> {
    const known = yield* this.find(subject);
    if (known) return known;
    yield* query(
      `INSERT INTO _subject_keys (key_id, key, wrapped, created_at) VALUES (?, ?, ?, ?)
       ON CONFLICT (key_id) DO NOTHING`,
      subject,
      this.stored(subject, randomBytes(KEY_LENGTH)),
      this.rootKey !== undefined,
      this.clock.now(),
    );
    // Somebody else may have been faster.
    const key = yield* this.find(subject);
    if (key) return key;
    throw new DataError(`The data of ${subject} was erased for good: nothing can be added to it.`, "conflict");
  }

  /** Gives the time, or nothing when there was no key to destroy. */
  *destroy(subject: string): SqlWork<string | undefined> {
    const live = yield* query("SELECT 1 FROM _subject_keys WHERE key_id = ? AND key IS NOT NULL", subject);
    if (live.length === 0) return undefined;
    const destroyed_at = this.clock.now();
    yield* this.bury({ type: "data.subject_key_destroyed", payload: { key_id: subject, destroyed_at } });
    return destroyed_at;
  }

  /** Destroys the key that the event names, even one that this database has yet to see. False when it knew the event. */
  private *bury(event: Tombstone): SqlWork<boolean> {
    const { key_id, destroyed_at } = event.payload;
    yield* query(
      `INSERT INTO _subject_keys (key_id, key, wrapped, created_at, destroyed_at) VALUES (?, NULL, 0, ?, ?)
       ON CONFLICT (key_id) DO UPDATE SET key = NULL, destroyed_at = excluded.destroyed_at, traces = 1
       WHERE _subject_keys.key IS NOT NULL`,
      key_id,
      destroyed_at,
      destroyed_at,
    );
    const added = yield* query(
      `INSERT INTO _tombstones (key_id, destroyed_at, event) VALUES (?, ?, ?)
       ON CONFLICT (key_id) DO NOTHING RETURNING key_id`,
      key_id,
      destroyed_at,
      JSON.stringify(event),
    );
    return added.length > 0;
  }

  *replay(events: readonly Tombstone[]): SqlWork<boolean[]> {
    const news: boolean[] = [];
    for (const event of events) news.push(yield* this.bury(event));
    return news;
  }

  *tombstones(): SqlWork<Tombstone[]> {
    const rows = yield* query<{ event: string }>("SELECT event FROM _tombstones ORDER BY destroyed_at, key_id");
    return rows.map(({ event }) => JSON.parse(event));
  }

  /** Wraps the keys that were stored before there was a root key. */
  *wrapPlainKeys(): SqlWork<void> {
    if (!this.rootKey) return;
    const plain = yield* query<{ key_id: string; key: Uint8Array }>(
      "SELECT key_id, key FROM _subject_keys WHERE wrapped = 0 AND key IS NOT NULL",
    );
    for (const { key_id, key } of plain) {
      yield* query(
        "UPDATE _subject_keys SET key = ?, wrapped = 1, traces = 1 WHERE key_id = ? AND wrapped = 0 AND key IS NOT NULL",
        this.stored(key_id, key),
        key_id,
      );
    }
  }

  private stored(subject: string, key: Uint8Array): Uint8Array {
    return this.rootKey ? sealBytes(this.rootKey, subject, key) : key;
  }
}
