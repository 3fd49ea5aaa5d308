/*
 * Opens the SQLite database that the runtime keeps its data in, and seals values for it. The
 * constructor makes the directory, opens the file and then checks the key, so an instance that
 * could be made has the right key. Other classes run their own SQL on `store` and pass sensitive
 * values through `seal` before writing and `open` after reading, with the same `place` both times.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { openRecordText, openStore, sealRecordText, type Clock, type Migration, type Store } from "@plenvaro/core";
import { SettingsError } from "../settings.ts";

const FILE = "connections.sqlite";

/**
 * Columns that SQL searches or sorts by stay readable beside the sealed text. In `executions`, a
 * null `answer` marks a write that was begun and whose answer hasn't been kept.
 */
const MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE key_check (sealed TEXT NOT NULL);
      CREATE TABLE connections (
        position INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, service TEXT NOT NULL, name TEXT NOT NULL,
        configured INTEGER NOT NULL, sealed TEXT NOT NULL, UNIQUE (service, name));
      CREATE TABLE oauth_clients (service TEXT PRIMARY KEY, sealed TEXT NOT NULL);
      CREATE TABLE tokens (id TEXT PRIMARY KEY, digest TEXT NOT NULL UNIQUE, expires_ms INTEGER, scope TEXT NOT NULL);
      CREATE TABLE connect_requests (
        id TEXT PRIMARY KEY, state_digest TEXT UNIQUE, expires_ms INTEGER NOT NULL, sealed TEXT NOT NULL);
      CREATE INDEX connect_requests_by_expiry ON connect_requests (expires_ms);
      CREATE TABLE executions (
        key_digest TEXT PRIMARY KEY, fingerprint TEXT NOT NULL, at_ms INTEGER NOT NULL, answer TEXT);
      CREATE INDEX executions_by_time ON executions (at_ms);`,
  },
];

/** All that the runtime keeps. What could be of use to a thief is sealed, and bound to its row. */
export class RuntimeStore {
  readonly store: Store;
  readonly clock: Clock;
  private readonly key: Uint8Array;

  constructor(dataDir: string, key: Uint8Array, clock: Clock) {
    // A directory that already exists is no error; the mode applies just to those made here.
    mkdirSync(dataDir, { recursive: true, mode: 0o700 });
    const dbPath = join(dataDir, FILE);
    // An attempt to send has to be on the disk before it starts.
    this.store = openStore(FILE, MIGRATIONS, { dbPath, clock, fullSync: true });
    this.clock = clock;
    this.key = key;
    this.checkKey();
  }

  /**
   * `place` names the row, as in `oauth_clients/gmail`. A value that moves to another place has to
   * be sealed again, or it won't open there.
   */
  seal(place: string, value: unknown): string {
    return sealRecordText(this.key, place, JSON.stringify(value));
  }

  /**
   * A text that doesn't open throws, so damage isn't taken for a missing row. `Value` is the
   * caller's word for what was sealed; nothing checks it.
   */
  open<Value>(place: string, sealed: string): Value {
    const text = openRecordText(this.key, place, sealed);
    if (text === undefined) throw new Error(`${place} in ${FILE} is damaged: it doesn't open with the key`);
    return JSON.parse(text) as Value;
  }

  /**
   * The clock gives a date as text, while the `_ms` columns hold numbers to compare with.
   */
  now(): number {
    return Date.parse(this.clock.now());
  }

  close(): void {
    this.store.close();
  }

  /** Under another key every connection would look damaged, and new ones would be lost with the next change of keys. */
  private checkKey(): void {
    const row = this.store.prepare<{ sealed: string }>("SELECT sealed FROM key_check").get();
    // A new database has no row yet, so the present key becomes the one that later starts are held
    // to.
    if (!row) this.store.prepare("INSERT INTO key_check VALUES (?)").run(this.seal("key_check", FILE));
    else if (openRecordText(this.key, "key_check", row.sealed) === undefined) {
      // The constructor is about to throw, so no caller will have an instance on which to call
      // `close`.
      this.store.close();
      throw new SettingsError(
        "REVEV_CONNECT_ENCRYPTION_KEY isn't the key that the connections were stored with",
        "wrong_key",
      );
    }
  }
}
