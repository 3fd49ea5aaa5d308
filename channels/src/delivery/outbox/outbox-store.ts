/*
 * Keeps the outbox rows in a SQLite table and answers the questions that sending and reconciling
 * ask of it. `Outbox` reads a row here, works out its next state, and hands both versions to
 * `putIf`, which writes only if the stored row still matches the one read. New rows go in through
 * `put`, inside the transaction that looked for an earlier one. The due queries put in SQL what
 * the timing predicates decide for a single row, so the two must change together.
 */
import { openStore, type SqlParameter, type Store } from "@plenvaro/core";
import { CHANNELS_FILE, CHANNELS_MIGRATIONS } from "../../migrations.ts";
import { ALL_ROWS, type Cells, upsertInto, withoutNulls } from "../stores/cells.ts";
import type { OutboxRow, OutboxVersion } from "./outbox-row.ts";
import {
  ACCEPTED_RECONCILE_GRACE_MS,
  MAX_RECONCILE_ATTEMPTS,
  OUTBOX_LEASE_TTL_MS,
  OUTBOX_ORPHAN_PREPARED_GRACE_MS,
} from "./outbox-timing.ts";

/**
 * Set when a row is opened. `putIf` leaves these columns alone, even if the row it gets differs in
 * them.
 */
const FIXED = [
  "id",
  "workspace_id",
  "idempotency_key",
  "approval_item_id",
  "thread_ref",
  "payload_hash",
  "message_id",
  "generation",
  "created_at_ms",
] as const;

/**
 * The order matters: it lays out the placeholders of `PUT_IF` as well as the values that `putIf`
 * binds to them.
 */
const CHANGING = [
  "status",
  "attempts",
  "next_at_ms",
  "reconcile_attempts",
  "reconcile_next_at_ms",
  "reconcile_exhausted_at_ms",
  "confirmation_source",
  "external_id",
  "last_error",
  "lease_until_ms",
  "resolved_by",
  "resolution",
  "resolution_note",
  "warning",
  "updated_at_ms",
] as const;

const COLUMNS = [...FIXED, ...CHANGING];
const PUT = upsertInto("outbox", COLUMNS);
/**
 * Two callers read a row as `prepared` with 0 attempts. The first claim stores `sending` with 1
 * attempt, so the second matches no row and changes nothing.
 */
const PUT_IF = `UPDATE outbox SET ${CHANGING.map((column) => `${column} = ?`).join(", ")}
  WHERE id = ? AND status = ? AND updated_at_ms = ? AND attempts = ?`;

export type OutboxStore = SqliteOutboxStore;

export class SqliteOutboxStore {
  private readonly store: Store;

  constructor(store: Store) {
    this.store = store;
  }

  /** No other writer comes between what `fn` reads and what it writes. */
  transaction<T>(fn: () => T): T {
    return this.store.transaction(fn);
  }

  get(id: string): OutboxRow | undefined {
    return this.select("id = ?", id)[0];
  }

  /** The key's row of the highest generation. */
  latest(workspace_id: string, idempotency_key: string): OutboxRow | undefined {
    const where = "workspace_id = ? AND idempotency_key = ? ORDER BY generation DESC LIMIT 1";
    return this.select(where, workspace_id, idempotency_key)[0];
  }

  keysStartingWith(workspace_id: string, prefix: string): string[] {
    const where = "workspace_id = ? AND idempotency_key >= ? AND idempotency_key < ? ORDER BY rowid";
    // A range rather than LIKE, so "%" and "_" in a prefix stand for themselves. The upper bound
    // ends in the highest code point: "a:" finds "a:1" but not "b:1".
    const rows = this.select(where, workspace_id, prefix, `${prefix}\u{10ffff}`);
    // A key has one row per generation, but is listed once.
    return [...new Set(rows.map(({ idempotency_key }) => idempotency_key))];
  }

  /** The row of a message that we sent, by the id that we gave it or the one that the provider did. */
  byMessageId(message_id: string): OutboxRow | undefined {
    return this.select("(message_id = ? OR external_id = ?) ORDER BY rowid DESC LIMIT 1", message_id, message_id)[0];
  }

  /** Of every row, whatever its state: the ids that we gave, and those that a provider did. */
  messageIds(workspace_id: string): Set<string> {
    const rows = this.store
      .prepare<{ message_id: string; external_id: string | null }>(
        "SELECT message_id, external_id FROM outbox WHERE workspace_id = ?",
      )
      .all(workspace_id);
    return new Set(rows.flatMap(({ message_id, external_id }) => [message_id, external_id ?? message_id]));
  }

  /** Oldest first. */
  ofCard(approval_item_id: string): OutboxRow[] {
    return this.select("approval_item_id = ? ORDER BY rowid", approval_item_id);
  }

  /** Oldest first. */
  ofThread(thread_ref: string): OutboxRow[] {
    return this.select("thread_ref = ? ORDER BY rowid", thread_ref);
  }

  put(row: OutboxRow): void {
    // A first row carries no generation and is stored as 0, which `latest` ranks below 1.
    this.store.prepare(PUT).run(...cellsOf({ generation: 0, ...row }, COLUMNS));
  }

  /** False when the stored row is no longer the one that `expect` was read from. */
  putIf(row: OutboxRow, expect: OutboxVersion): boolean {
    const version = [expect.status, expect.updated_at_ms, expect.attempts];
    return this.store.prepare(PUT_IF).run(...cellsOf(row, CHANGING), row.id, ...version).changes > 0;
  }

  expiredLeases(now_ms: number, limit = ALL_ROWS): OutboxRow[] {
    // A row without a lease counts as expired 5 minutes after its last update.
    return this.select(
      `status = 'sending' AND COALESCE(lease_until_ms, updated_at_ms + ?) <= ?
       ORDER BY COALESCE(lease_until_ms, updated_at_ms), rowid LIMIT ?`,
      OUTBOX_LEASE_TTL_MS,
      now_ms,
      limit,
    );
  }

  dueForDrain(now_ms: number, limit = ALL_ROWS): OutboxRow[] {
    // A `failed_retryable` row without `next_at_ms` compares as NULL and is left out, as in
    // `isDueForDrain`.
    return this.select(
      `status IN ('failed_retryable', 'prepared') AND approval_item_id IS NOT NULL
       AND IIF(status = 'prepared', updated_at_ms + ?, next_at_ms) <= ?
       ORDER BY created_at_ms, rowid LIMIT ?`,
      OUTBOX_ORPHAN_PREPARED_GRACE_MS,
      now_ms,
      limit,
    );
  }

  dueForReconcile(now_ms: number, limit = ALL_ROWS): OutboxRow[] {
    // Unknown outcomes come first, because the status comparison yields 0 for them and 1 for
    // accepted rows; a small limit therefore reaches them before the others. `now_ms` is bound
    // twice, once for each branch.
    return this.select(
      `status IN ('sent_unknown', 'accepted_by_provider') AND reconcile_exhausted_at_ms IS NULL
       AND IIF(status = 'sent_unknown',
         COALESCE(reconcile_next_at_ms, 0) <= ? AND reconcile_attempts < ?,
         updated_at_ms + ? <= ?)
       ORDER BY status <> 'sent_unknown', COALESCE(reconcile_next_at_ms, updated_at_ms), rowid LIMIT ?`,
      now_ms,
      MAX_RECONCILE_ATTEMPTS,
      ACCEPTED_RECONCILE_GRACE_MS,
      now_ms,
      limit,
    );
  }

  /** Rows whose checks ran out and that wait for a person, the longest wait first. */
  unresolved(limit = ALL_ROWS): OutboxRow[] {
    // A row that a person confirmed or ended keeps its exhausted time, so it is the status that
    // takes it off this list.
    return this.select(
      `status = 'sent_unknown' AND reconcile_exhausted_at_ms IS NOT NULL
       ORDER BY reconcile_exhausted_at_ms, rowid LIMIT ?`,
      limit,
    );
  }

  /**
   * The condition becomes part of the SQL text, so values belong in `parameters`, in the order of
   * their placeholders.
   */
  private select(condition: string, ...parameters: SqlParameter[]): OutboxRow[] {
    return this.store
      .prepare<Cells<OutboxRow>>(`SELECT * FROM outbox WHERE ${condition}`)
      .all(...parameters)
      .map((row) => withoutNulls<OutboxRow>({ ...row, generation: row.generation || null }));
  }
}

export class MemoryOutboxStore extends SqliteOutboxStore {
  constructor() {
    super(openStore(CHANNELS_FILE, CHANNELS_MIGRATIONS));
  }
}

/**
 * A missing field becomes NULL, which is how setting `lease_until_ms` to undefined clears it. So
 * `putIf` needs the whole row: a field left out would be erased.
 */
function cellsOf(row: OutboxRow, columns: readonly (keyof OutboxRow)[]): SqlParameter[] {
  return columns.map((column) => row[column] ?? null);
}
