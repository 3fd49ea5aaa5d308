/*
 * Stores approval cards, changes and what hangs on them in one SQLite file, with the outbox, card
 * index and apply locks on the same `Store`. Cards and changes go through record sets whose
 * callbacks in the constructor pick the columns to filter by; the smaller tables are reached
 * through `sql`, which reuses prepared statements. Contexts and old revisions pass through the
 * store's sealer on the way in and out. Because everything shares one connection, a caller can
 * wrap several calls in `transaction` and have them stand or fall together.
 */
import { hash } from "node:crypto";
import {
  referenceKey,
  type ApprovalItem,
  type ApprovalState,
  type ChangeRecord,
  type ChangeStatus,
  type CreationContext,
  type DecisionToken,
  type DecisionTokenUse,
  type RecordRef,
} from "@plenvaro/contracts";
import { openStore, Store, type StoreOptions, type SyncStatement } from "@plenvaro/core";
import { ApplyLocks, type ApplyLock, type ApplyLockRequest } from "./apply-locks.ts";
import { CardIndex } from "./card-index.ts";
import { MIGRATIONS } from "./migrations.ts";
import { EventOutbox } from "./event-outbox.ts";

/**
 * The whole list is bound as one JSON array, so the statement text stays the same for any number
 * of ids. An empty list becomes `[]` and matches no row.
 */
const AMONG_IDS = "id IN (SELECT value FROM json_each(?))";

export interface ApprovalFilter {
  workspace_id?: string | undefined;
  kind?: string | readonly string[] | undefined;
  role_id?: string | undefined;
  dedupe_key?: string | undefined;
  state?: readonly ApprovalState[] | undefined;
}

/**
 * Fields that are given are joined by AND; one that is undefined doesn't filter. An empty `status`
 * list does count as given, and matches nothing.
 */
export interface ChangeFilter {
  workspace_id?: string | undefined;
  kind?: string | undefined;
  run_id?: string | undefined;
  assignment_id?: string | undefined;
  change_set_id?: string | undefined;
  status?: readonly ChangeStatus[] | undefined;
  target?: RecordRef | undefined;
  /** Changes made at this instant or later. */
  since?: string | undefined;
}

export interface Reservation {
  counter: string;
  change_id: string;
  amount: number;
  state: "held" | "released";
}

/**
 * A token as SQLite returns it: `revoked` is 0 or 1, `used` is JSON text or null, and `token`
 * holds the digest.
 */
interface TokenRow extends Omit<DecisionToken, "revoked" | "used"> {
  revoked: number;
  used: string | null;
}

/** Cards, changes, and what belongs to them. What it hands out are copies. */
export class SqliteTxnStore {
  readonly outbox: EventOutbox;
  readonly index: CardIndex;
  private readonly store: Store;
  private readonly approvals;
  private readonly changes;
  private readonly locks: ApplyLocks;
  private readonly statements = new Map<string, SyncStatement>();

  /** Opens the file, or takes one that was opened with `MIGRATIONS` and `fullSync`. */
  constructor(file: StoreOptions | Store = {}) {
    // `file` is spread last, so an option that the caller gives, `fullSync` included, wins over
    // the default.
    this.store = file instanceof Store ? file : openStore("txn.sqlite", MIGRATIONS, { fullSync: true, ...file });
    this.approvals = this.store.records(
      "approvals",
      ({ workspace_id, kind, role_id, state, dedupe_key }: ApprovalItem) => ({
        workspace_id,
        kind,
        role_id,
        state,
        dedupe_key,
      }),
    );
    // `target_key` and `created_ms` are derived, and `listChanges` derives its search values in
    // the same way. Change both places together, or stored rows no longer match their filters.
    this.changes = this.store.records("changes", (change: ChangeRecord) => ({
      workspace_id: change.workspace_id,
      kind: change.kind,
      run_id: change.run_id,
      assignment_id: change.assignment_id,
      change_set_id: change.change_set_id,
      status: change.status,
      target_key: referenceKey(change.target),
      created_ms: Date.parse(change.created_at),
    }));
    this.locks = new ApplyLocks(this.store);
    this.outbox = new EventOutbox(this.store);
    this.index = new CardIndex(this.store);
  }

  /** Keeps everything that `fn` writes, or nothing when it fails. */
  transaction<T>(fn: () => T): T {
    return this.store.transaction(fn);
  }

  rekey(newKey: Uint8Array): number {
    return this.store.rekey(newKey);
  }

  close(): void {
    // The outbox may have opened a file lock of its own, which is closed here before the store.
    this.outbox.close();
    this.store.close();
  }

  getApproval(id: string): ApprovalItem | undefined {
    return this.approvals.get(id);
  }

  /** In one statement, and in the order in which the cards were first stored. */
  getApprovals(ids: readonly string[]): ApprovalItem[] {
    return this.approvals.select(AMONG_IDS, JSON.stringify(ids));
  }

  /** The same for a list that is polled. A card that hasn't changed is not opened again, so nobody may change one. */
  approvalsRereader(): (ids: readonly string[]) => Readonly<ApprovalItem>[] {
    // Made once and kept by the returned function, so a poller should hold on to that function and
    // not ask for another at each poll.
    const reread = this.approvals.rereader(AMONG_IDS);
    return (ids) => reread(JSON.stringify(ids));
  }

  putApproval(item: ApprovalItem): void {
    // Card and index row are written together: a failure between the two would leave the lists out
    // of step with the card.
    this.transaction(() => {
      this.approvals.put(item);
      this.index.put(item);
    });
  }

  /** In the order in which the cards were first stored. */
  listApprovals(filter: ApprovalFilter = {}): ApprovalItem[] {
    return this.approvals.list(filter);
  }

  getContext(item_id: string): CreationContext | undefined {
    const row = this.sql<{ json: string }>("SELECT json FROM approval_contexts WHERE id = ?").get(item_id);
    // Undefined if there is no row, and also if the sealer gives nothing back for it.
    return (
      row && (this.store.sealer.dec("approval_contexts", item_id, "json", row.json) as CreationContext | undefined)
    );
  }

  putContext(item_id: string, context: CreationContext): void {
    const json = this.store.sealer.enc("approval_contexts", item_id, "json", context);
    this.sql("INSERT OR REPLACE INTO approval_contexts (id, json) VALUES (?, ?)").run(item_id, json);
  }

  /** Keeps the card as it is, before another version takes its place. */
  pushRevision(item: ApprovalItem): void {
    const { id, revision } = item;
    // Sealed under the pair that is also the primary key, and `revisionsOf` has to name the same
    // pair. Pushing a revision a second time replaces the first copy.
    const json = this.store.sealer.enc("approval_revisions", [id, revision], "json", item);
    this.sql("INSERT OR REPLACE INTO approval_revisions (id, revision, json) VALUES (?, ?, ?)").run(id, revision, json);
  }

  revisionsOf(item_id: string): ApprovalItem[] {
    return this.sql<{ revision: number; json: string }>(
      "SELECT revision, json FROM approval_revisions WHERE id = ? ORDER BY revision",
    )
      .all(item_id)
      .flatMap(({ revision, json }) => {
        // A revision that the sealer gives nothing for is left out, so a position in the result
        // doesn't tell the revision number.
        const item = this.store.sealer.dec("approval_revisions", [item_id, revision], "json", json);
        return item ? [item as ApprovalItem] : [];
      });
  }

  /**
   * The table has no unique key: an id that is pushed twice is listed twice.
   */
  pushEventId(item_id: string, event_id: string): void {
    this.sql("INSERT INTO approval_events (item_id, event_id) VALUES (?, ?)").run(item_id, event_id);
  }

  eventIdsOf(item_id: string): string[] {
    return this.sql<{ event_id: string }>("SELECT event_id FROM approval_events WHERE item_id = ? ORDER BY rowid")
      .all(item_id)
      .map(({ event_id }) => event_id);
  }

  /** Only the token's digest is stored here. The token itself is on its card, which is sealed. */
  putToken({ token, item_id, revision, snapshot_hash, person, issued_at, revoked, used }: DecisionToken): void {
    // The key is the card plus the digest, so putting a known token again replaces its row. That
    // is how its use gets recorded: no other method here writes `used`.
    this.sql(`INSERT OR REPLACE INTO tokens (item_id, token, revision, snapshot_hash, person, issued_at, revoked, used)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?)`).run(
      item_id,
      digestOf(token),
      revision,
      snapshot_hash,
      person,
      issued_at,
      revoked,
      used ? JSON.stringify(used) : null,
    );
  }

  getToken(item_id: string, token: string): DecisionToken | undefined {
    const row = this.sql<TokenRow>("SELECT * FROM tokens WHERE item_id = ? AND token = ?").get(
      item_id,
      digestOf(token),
    );
    if (!row) return undefined;
    const { used, revoked, ...record } = row;
    const use = used === null ? {} : { used: JSON.parse(used) as DecisionTokenUse };
    // The caller's own token comes after `record` and so replaces the digest from the row.
    return { ...record, token, revoked: revoked === 1, ...use };
  }

  /**
   * The rows stay, so `getToken` still finds a revoked token and can tell it from an invented one.
   */
  revokeTokensFor(item_id: string): void {
    this.sql("UPDATE tokens SET revoked = 1 WHERE item_id = ?").run(item_id);
  }

  getChange(id: string): ChangeRecord | undefined {
    return this.changes.get(id);
  }

  /**
   * Touches neither the approval mark nor the reservation, which have methods of their own.
   */
  putChange(change: ChangeRecord): void {
    this.changes.put(change);
  }

  /** In the order in which the changes were first stored. */
  listChanges(filter: ChangeFilter = {}): ChangeRecord[] {
    const { status, target, since } = filter;
    const conditions: [sql: string, value: string | number | undefined][] = [
      ["workspace_id = ?", filter.workspace_id],
      ["kind = ?", filter.kind],
      ["run_id = ?", filter.run_id],
      ["assignment_id = ?", filter.assignment_id],
      ["change_set_id = ?", filter.change_set_id],
      ["status IN (SELECT value FROM json_each(?))", status && JSON.stringify(status)],
      ["target_key = ?", target && referenceKey(target)],
      ["created_ms >= ?", since === undefined ? undefined : Date.parse(since)],
    ];
    // Conditions and values are dropped in pairs, so the placeholders stay in step with what is
    // bound. `{ kind: "note", status: ["staged"] }` leaves two conditions, bound to `note` and
    // `["staged"]`.
    const given = conditions.flatMap(([sql, value]) => (value === undefined ? [] : [{ sql, value }]));
    const condition = given.map(({ sql }) => sql).join(" AND ") || "TRUE";
    return this.changes.select(condition, ...given.map(({ value }) => value));
  }

  /** The latest first: those that were stored before the given row. */
  pageChanges(
    { workspace_id, status }: { workspace_id: string; status?: ChangeStatus },
    limit: number,
    before = Number.MAX_SAFE_INTEGER,
  ): { id: string; row: number }[] {
    // To go on, pass the last `row` as `before`; the comparison is strict, so that row isn't
    // repeated. With rows 1 to 5 and a limit of 2, the first page is 5 and 4, and `before = 4`
    // gives 3 and 2. The status condition and its value depend on the same test and must stay so.
    return this.sql<{ id: string; row: number }>(`SELECT id, rowid AS row FROM changes
      WHERE workspace_id = ? AND rowid < ? ${status ? "AND status = ?" : ""} ORDER BY rowid DESC LIMIT ?`).all(
      workspace_id,
      before,
      ...(status ? [status] : []),
      limit,
    );
  }

  /** The proof that a change was approved: its own status could have been written by anybody. */
  markApproved(change_id: string): void {
    // Marking a change twice is the same as marking it once.
    this.sql("INSERT OR IGNORE INTO change_approvals (change_id) VALUES (?)").run(change_id);
  }

  unmarkApproved(change_id: string): void {
    this.sql("DELETE FROM change_approvals WHERE change_id = ?").run(change_id);
  }

  isMarkedApproved(change_id: string): boolean {
    return this.sql("SELECT 1 FROM change_approvals WHERE change_id = ?").get(change_id) !== undefined;
  }

  /** Holds an amount for a change, in place of what was held for it before. */
  reserve(counter: string, change_id: string, amount: number): Reservation {
    // `change_id` is the primary key, so a change has one reservation at most: 90 and then 95
    // holds 95, not 185. Reserving after a release holds the amount again.
    this.sql("INSERT OR REPLACE INTO reservations (change_id, counter, amount, state) VALUES (?, ?, ?, 'held')").run(
      change_id,
      counter,
      amount,
    );
    return { counter, change_id, amount, state: "held" };
  }

  releaseReservation(change_id: string): void {
    // The row keeps its amount, but `heldAmount` no longer counts it.
    this.sql("UPDATE reservations SET state = 'released' WHERE change_id = ?").run(change_id);
  }

  heldAmount(counter: string): number {
    // TOTAL gives 0 where no row matches; SUM would give null.
    const total = this.sql<{ total: number }>(
      "SELECT TOTAL(amount) AS total FROM reservations WHERE counter = ? AND state = 'held'",
    );
    return total.get(counter)?.total ?? 0;
  }

  acquireApplyLock(request: ApplyLockRequest): ApplyLock | undefined {
    return this.locks.acquire(request);
  }

  applyLockOf(key: string): ApplyLock | undefined {
    return this.locks.current(key);
  }

  releaseApplyLock(key: string, token: number): void {
    this.locks.release(key, token);
  }

  /** Only for a caller who knows that no executor runs on this file: it doesn't wait for the leases to end. */
  releaseAllApplyLocks(): void {
    this.locks.releaseAll();
  }

  /**
   * Statements are kept by their text and never dropped, so values belong in placeholders: a value
   * written into the text would add an entry for each new one. `Row` is the caller's word for the
   * shape, and nothing checks it.
   */
  private sql<Row>(text: string): SyncStatement<Row> {
    let statement = this.statements.get(text);
    if (!statement) {
      statement = this.store.prepare(text);
      this.statements.set(text, statement);
    }
    return statement as SyncStatement<Row>;
  }
}

export function createSqliteTxnStore(options: StoreOptions = {}): SqliteTxnStore {
  return new SqliteTxnStore(options);
}

/** The same store, in memory. */
export class MemoryTxnStore extends SqliteTxnStore {
  constructor(options: Omit<StoreOptions, "dbPath" | "database"> = {}) {
    super(options);
  }
}

/**
 * The same token always gives the same digest, which lets `getToken` search by equality. With
 * another algorithm, tokens stored earlier would no longer be found.
 */
function digestOf(token: string): string {
  return hash("sha256", token);
}
