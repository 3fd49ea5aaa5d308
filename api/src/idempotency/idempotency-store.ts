/*
 * Keeps answers to requests in SQLite, one row for each scope and key, until they reach a fixed
 * age. The row id is built from scope and key, and it is also part of what the body is sealed
 * with. Expired rows go in two ways: one by one when a read comes across them, or all together in
 * a sweep.
 */
import type { Clock, Migration, Store, SyncStatement } from "@plenvaro/core";

/** The store is sealed by this name. */
export const IDEMPOTENCY_FILE = "idempotency.sqlite";

/**
 * Rows are found by `id`, while the index on `stored_at` serves the sweep, which deletes by age
 * alone.
 */
export const IDEMPOTENCY_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE responses (
        id TEXT PRIMARY KEY, fingerprint TEXT NOT NULL, status INTEGER NOT NULL, body TEXT NOT NULL,
        content_type TEXT NOT NULL, stored_at INTEGER NOT NULL);
      CREATE INDEX responses_stored_at ON responses (stored_at);`,
  },
];

export const DEFAULT_IDEMPOTENCY_TTL_MS = 24 * 60 * 60 * 1000;

export interface IdempotencyRecord {
  fingerprint: string;
  status: number;
  body: string;
  content_type: string;
  /** In milliseconds since the epoch. */
  stored_at: number;
}

/** The first answer to each request that carried an `Idempotency-Key`. */
export interface IdempotencyStore {
  /**
   * Gives nothing for an expired record, even if no sweep has removed it yet.
   */
  get(scope: string, key: string, nowMs: number): IdempotencyRecord | undefined;
  put(scope: string, key: string, record: IdempotencyRecord): void;
  /** Deletes what has expired, and says how many that were. */
  sweep(clock: Clock): number;
  readonly size: number;
}

/** Bodies are sealed: an answer may hold a token, or what a card says. */
export class SqliteIdempotencyStore implements IdempotencyStore {
  private readonly store: Store;
  private readonly ttlMs: number;
  private readonly select: SyncStatement<IdempotencyRecord>;
  private readonly replace: SyncStatement;

  constructor(store: Store, ttlMs = DEFAULT_IDEMPOTENCY_TTL_MS) {
    this.store = store;
    this.ttlMs = ttlMs;
    const columns = "fingerprint, status, body, content_type, stored_at";
    this.select = store.prepare(`SELECT ${columns} FROM responses WHERE id = ?`);
    // REPLACE lets a new answer take the place of a row under the same id, where a plain INSERT
    // would fail on the primary key.
    this.replace = store.prepare(`INSERT OR REPLACE INTO responses (id, ${columns}) VALUES (?, ?, ?, ?, ?, ?)`);
  }

  get size(): number {
    // Counts expired rows too, as long as neither a read nor a sweep has deleted them.
    return this.store.prepare<{ size: number }>("SELECT count(*) AS size FROM responses").get()?.size ?? 0;
  }

  get(scope: string, key: string, nowMs: number): IdempotencyRecord | undefined {
    const id = addressOf(scope, key);
    const row = this.select.get(id);
    if (!row) return undefined;
    // An age equal to the lifetime counts as expired, just as in `sweep`. With a lifetime of 500,
    // a row stored at 1000 is still given at 1499 and is gone at 1500.
    if (nowMs - row.stored_at >= this.ttlMs) {
      this.store.prepare("DELETE FROM responses WHERE id = ?").run(id);
      return undefined;
    }
    // Table, id and column must be the same here as in `put`. If no body comes back, the caller is
    // told that there is no record.
    const body = this.store.sealer.decText("responses", id, "body", row.body);
    return body === undefined ? undefined : { ...row, body };
  }

  put(scope: string, key: string, { fingerprint, status, body, content_type, stored_at }: IdempotencyRecord): void {
    const id = addressOf(scope, key);
    const sealed = this.store.sealer.encText("responses", id, "body", body);
    this.replace.run(id, fingerprint, status, sealed, content_type, stored_at);
  }

  sweep(clock: Clock): number {
    const expiredUntil = Date.parse(clock.now()) - this.ttlMs;
    return this.store.prepare("DELETE FROM responses WHERE stored_at <= ?").run(expiredUntil).changes;
  }
}

/**
 * Also names the running request in `IdempotentRequests`, so waiting and storing agree on what
 * counts as the same request. Scope "w1|p1" with key "k" gives "w1|p1|k".
 */
export function addressOf(scope: string, key: string): string {
  return `${scope}|${key}`;
}
