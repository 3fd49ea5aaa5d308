import { cutText } from "@plenvaro/contracts/cut-text";
import { ChannelError } from "../channel-error.ts";
import {
  canTransition,
  outboxId,
  type OutboxResolution,
  type OutboxRow,
  type OutboxStatus,
  type ReconcileEvidence,
  type SendFailure,
} from "./outbox-row.ts";
import type { OutboxStore } from "./outbox-store.ts";
import {
  MAX_RECONCILE_ATTEMPTS,
  OUTBOX_LEASE_TTL_MS,
  OUTBOX_MAX_ATTEMPTS,
  outboxBackoffMs,
  reconcileDelayMs,
} from "./outbox-timing.ts";
import { RETRY_EXHAUSTED_SUFFIX } from "./send-status.ts";

export interface OutboxOptions {
  workspace_id: string;
  store: OutboxStore;
  /** Called after every write. A new row has no previous status; bookkeeping leaves the status as it was. */
  onTransition?: (previous: OutboxStatus | undefined, row: OutboxRow) => void;
}

export interface PrepareInput {
  idempotency_key: string;
  thread_ref: string;
  /** Counts only for a new row: send with the one of the record that comes back. */
  message_id: string;
  payload_hash: string;
  approval_item_id?: string | undefined;
  /** A person asks for the send again. If it had ended `failed_terminal`, the key's next generation is opened. */
  retry_by_person?: boolean;
  now: string;
}

export interface Prepared {
  /** Only the record of "new" and "retry" may be claimed. */
  kind: "new" | "retry" | "in_flight" | "already" | "payload_drift";
  record: OutboxRow;
}

export interface Reconciled {
  record: OutboxRow;
  /** "exhausted" comes once: a person is to be asked. "superseded": somebody else has dealt with the row meanwhile. */
  outcome: "confirmed" | "still_unknown" | "exhausted" | "superseded";
}

export interface ResolveInput {
  outbox_id: string;
  resolution: OutboxResolution;
  by: string;
  note?: string | undefined;
  now: string;
}

export type Resolved =
  | { ok: true; record: OutboxRow }
  | { ok: false; reason: "not_found" }
  | { ok: false; reason: "not_unknown"; record: OutboxRow };

/** Another caller has claimed or changed the row. Whoever gets this sends nothing. */
export class OutboxClaimLostError extends ChannelError {
  readonly outbox_id: string;

  constructor(outbox_id: string) {
    super("conflict", `outbox：这一条已经被别处领走了（${outbox_id}）`, { outbox_id });
    this.outbox_id = outbox_id;
  }
}

type Changes = Partial<OutboxRow>;

const REASON_LENGTH = 200;

const AFTER_RESOLUTION: Readonly<Record<OutboxResolution, Changes>> = {
  confirm: { status: "confirmed", confirmation_source: "manual", last_error: undefined },
  fail_terminal: { status: "failed_terminal", last_error: "manual_fail_terminal" },
  requeue: { status: "prepared", last_error: undefined, reconcile_attempts: 0, reconcile_exhausted_at_ms: undefined },
};

/**
 * Sends at most once: a send is stored and claimed before it starts, and one whose outcome is unknown is repeated only
 * when a person says so. Callers hold their row across waits, so every step decides on the row as it is stored now,
 * and writes it only if it is still the same.
 */
export class Outbox {
  readonly workspace_id: string;
  readonly store: OutboxStore;
  private readonly onTransition: OutboxOptions["onTransition"];

  constructor({ workspace_id, store, onTransition }: OutboxOptions) {
    this.workspace_id = workspace_id;
    this.store = store;
    this.onTransition = onTransition;
  }

  /** Another brand's row is not found. */
  get(id: string): OutboxRow | undefined {
    const row = this.store.get(id);
    return row?.workspace_id === this.workspace_id ? row : undefined;
  }

  latest(idempotency_key: string): OutboxRow | undefined {
    return this.store.latest(this.workspace_id, idempotency_key);
  }

  prepare(input: PrepareInput): Prepared {
    const prepared = this.store.transaction((): Prepared => {
      const record = this.latest(input.idempotency_key);
      if (!record) return this.open(input, 0);
      if (record.status === "failed_terminal" && input.retry_by_person) {
        return this.open(input, (record.generation ?? 0) + 1);
      }
      // Before the state: "already" would report a text as sent that never was.
      if (record.payload_hash !== input.payload_hash) return { kind: "payload_drift", record };
      if (record.status === "sending") return { kind: "in_flight", record };
      return { kind: hasNotLeft(record) ? "retry" : "already", record };
    });
    if (prepared.kind === "new") this.onTransition?.(undefined, prepared.record);
    return prepared;
  }

  /** Claims one attempt. Only a caller to whom it returns may send. */
  beginSend(row: OutboxRow, now: string, { lease_ms = OUTBOX_LEASE_TTL_MS }: { lease_ms?: number } = {}): OutboxRow {
    assertTransition(row, "sending");
    const claimed = this.write(row, now, {
      status: "sending",
      attempts: row.attempts + 1,
      lease_until_ms: Date.parse(now) + lease_ms,
      next_at_ms: undefined,
    });
    if (!claimed) throw new OutboxClaimLostError(row.id);
    return claimed;
  }

  /** An answer that comes after the lease has been taken away changes nothing: reconcile or a person decides. */
  markAccepted(row: OutboxRow, now: string, external_id?: string): OutboxRow {
    if (hasNotLeft(row)) assertTransition(row, "accepted_by_provider");
    return this.update(row, now, (stored) =>
      isSameAttempt(stored, row)
        ? { status: "accepted_by_provider", last_error: undefined, ...(external_id && { external_id }) }
        : undefined,
    ).record;
  }

  /** A row that has been settled otherwise in the meantime is returned as it is. */
  markConfirmed(row: OutboxRow, now: string, source: string): OutboxRow {
    if (row.status !== "confirmed") assertTransition(row, "confirmed");
    return this.update(row, now, (stored) =>
      stored.attempts === row.attempts && canTransition(stored.status, "confirmed")
        ? { status: "confirmed", confirmation_source: source, last_error: undefined, reconcile_next_at_ms: undefined }
        : undefined,
    ).record;
  }

  /** For the holder of the claim. Like a late answer, a late failure changes nothing. */
  recordFailure(row: OutboxRow, failure: SendFailure, now: string): OutboxRow {
    if (row.status !== "sending") throw illegalTransition(row, failure.status);
    return this.update(row, now, (stored) =>
      isSameAttempt(stored, row) ? afterFailure(stored, failure, Date.parse(now)) : undefined,
    ).record;
  }

  /** Books one look for the message at the provider. Finding nothing proves nothing, so it never leads to a send. */
  recordReconcile(row: OutboxRow, evidence: ReconcileEvidence | undefined, now: string): Reconciled {
    if (evidence) {
      const record = this.markConfirmed(row, now, evidence.source);
      return { record, outcome: record.status === "confirmed" ? "confirmed" : "superseded" };
    }
    const { record, written } = this.update(row, now, (stored) =>
      isSameCheck(stored, row) ? afterFruitlessCheck(stored, Date.parse(now)) : undefined,
    );
    if (record.status === "confirmed") return { record, outcome: "confirmed" };
    if (!written) return { record, outcome: "superseded" };
    return { record, outcome: record.reconcile_exhausted_at_ms === undefined ? "still_unknown" : "exhausted" };
  }

  /** Ends a row that has not left. Nothing when it has, or when it was changed since it was read. */
  giveUpRetry(row: OutboxRow, reason: string, now: string): OutboxRow | undefined {
    if (!hasNotLeft(row)) return undefined;
    const last_error = cutText(reason, REASON_LENGTH);
    return this.write(row, now, { status: "failed_terminal", last_error, next_at_ms: undefined });
  }

  /** The sender most likely died between sending and booking it, so the first check is due at once. */
  expireLease(row: OutboxRow, now: string): OutboxRow | undefined {
    if (row.status !== "sending") return undefined;
    return this.write(row, now, {
      status: "sent_unknown",
      last_error: "lease_expired",
      reconcile_next_at_ms: Date.parse(now),
      next_at_ms: undefined,
    });
  }

  noteWarning(row: OutboxRow, warning: string, now: string): OutboxRow {
    return this.update(row, now, () => ({ warning })).record;
  }

  /** Only for a row whose outcome is unknown. After "requeue" it is `prepared` again, with the same message id. */
  resolveByHuman({ outbox_id, resolution, by, note, now }: ResolveInput): Resolved {
    const row = this.get(outbox_id);
    if (!row) return { ok: false, reason: "not_found" };
    const choice = { resolved_by: by, resolution, resolution_note: note, reconcile_next_at_ms: undefined };
    const { record, written } = this.update(row, now, (stored) =>
      stored.status === "sent_unknown" ? { ...choice, ...AFTER_RESOLUTION[resolution] } : undefined,
    );
    return written ? { ok: true, record } : { ok: false, reason: "not_unknown", record };
  }

  private open(input: PrepareInput, generation: number): Prepared {
    const { idempotency_key, thread_ref, message_id, payload_hash, approval_item_id } = input;
    const now_ms = Date.parse(input.now);
    const record: OutboxRow = {
      id: outboxId(this.workspace_id, idempotency_key, generation),
      workspace_id: this.workspace_id,
      idempotency_key,
      thread_ref,
      message_id,
      payload_hash,
      ...(approval_item_id !== undefined && { approval_item_id }),
      ...(generation > 0 && { generation }),
      status: "prepared",
      attempts: 0,
      reconcile_attempts: 0,
      created_at_ms: now_ms,
      updated_at_ms: now_ms,
    };
    this.store.put(record);
    return { kind: "new", record };
  }

  /** Writes what `decide` makes of the stored row. Whoever loses against another process reads and decides again. */
  private update(
    { id }: OutboxRow,
    now: string,
    decide: (stored: OutboxRow) => Changes | undefined,
  ): { record: OutboxRow; written: boolean } {
    for (;;) {
      const stored = this.get(id);
      if (!stored) throw new ChannelError("not_found", `outbox：没有这一条（${id}）`);
      const changes = decide(stored);
      if (!changes) return { record: stored, written: false };
      const record = this.write(stored, now, changes);
      if (record) return { record, written: true };
    }
  }

  /** Nothing when the stored row is no longer `read`. */
  private write(read: OutboxRow, now: string, changes: Changes): OutboxRow | undefined {
    const next = { ...read, ...changes, updated_at_ms: Date.parse(now) };
    if (next.status !== "sending") next.lease_until_ms = undefined;
    if (!this.store.putIf(next, read)) return undefined;
    const record = Object.fromEntries(Object.entries(next).filter(([, value]) => value !== undefined)) as typeof next;
    this.onTransition?.(read.status, record);
    return record;
  }
}

function hasNotLeft({ status }: OutboxRow): boolean {
  return status === "prepared" || status === "failed_retryable";
}

function isSameAttempt(stored: OutboxRow, claimed: OutboxRow): boolean {
  return stored.status === "sending" && stored.attempts === claimed.attempts;
}

/** Two checks that ran side by side count as one. */
function isSameCheck(stored: OutboxRow, checked: OutboxRow): boolean {
  return (
    (stored.status === "sent_unknown" || stored.status === "accepted_by_provider") &&
    stored.attempts === checked.attempts &&
    stored.reconcile_attempts === checked.reconcile_attempts &&
    stored.reconcile_exhausted_at_ms === undefined
  );
}

function afterFailure(
  { attempts, reconcile_attempts }: OutboxRow,
  { status, token }: SendFailure,
  now_ms: number,
): Changes {
  if (status === "failed_terminal") return { status, last_error: token };
  if (status === "sent_unknown") {
    return { status, last_error: token, reconcile_next_at_ms: now_ms + reconcileDelayMs(reconcile_attempts) };
  }
  if (attempts < OUTBOX_MAX_ATTEMPTS)
    return { status, last_error: token, next_at_ms: now_ms + outboxBackoffMs(attempts) };
  return { status: "failed_terminal", last_error: `${token}${RETRY_EXHAUSTED_SUFFIX}（重试 ${attempts} 次仍然失败）` };
}

function afterFruitlessCheck(row: OutboxRow, now_ms: number): Changes {
  // The provider has taken it, so nobody is asked: only the grace before the next check starts again.
  if (row.status === "accepted_by_provider") return {};
  const reconcile_attempts = row.reconcile_attempts + 1;
  return reconcile_attempts >= MAX_RECONCILE_ATTEMPTS
    ? { reconcile_attempts, reconcile_exhausted_at_ms: now_ms, reconcile_next_at_ms: undefined }
    : { reconcile_attempts, reconcile_next_at_ms: now_ms + reconcileDelayMs(reconcile_attempts) };
}

function assertTransition(row: OutboxRow, to: OutboxStatus): void {
  if (!canTransition(row.status, to)) throw illegalTransition(row, to);
}

function illegalTransition({ id, status }: OutboxRow, to: OutboxStatus): ChannelError {
  return new ChannelError("conflict", `outbox：不合法的状态迁移 ${status} → ${to}（${id}）`, { outbox_id: id });
}
