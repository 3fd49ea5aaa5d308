import { HOUR_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import type { OutboxRow } from "./outbox-row.ts";

/** Longer than the timeouts of a send, so that only a sender that died outlives it. */
export const OUTBOX_LEASE_TTL_MS = 5 * MINUTE_MS;
export const OUTBOX_MAX_ATTEMPTS = 6;
/** How long a prepared row is left to whoever prepared it. */
export const OUTBOX_ORPHAN_PREPARED_GRACE_MS = 2 * MINUTE_MS;
/** A provider needs a moment to file what it took. */
export const ACCEPTED_RECONCILE_GRACE_MS = 2 * MINUTE_MS;
export const MAX_RECONCILE_ATTEMPTS = 4;

/** After attempt 1, 2, 3, …: 1, 2, 4, … minutes, which outlasts the usual greylisting. */
export function outboxBackoffMs(attempts: number): number {
  return Math.min(MINUTE_MS * 2 ** Math.max(0, attempts - 1), HOUR_MS);
}

/** After 0, 1, 2, … checks that found nothing: 1, 2, 4, … minutes. */
export function reconcileDelayMs(checks: number): number {
  return Math.min(MINUTE_MS * 2 ** checks, HOUR_MS);
}

export function isDueForDrain(row: OutboxRow, now_ms: number): boolean {
  if (row.approval_item_id === undefined) return false;
  if (row.status === "prepared") return row.updated_at_ms + OUTBOX_ORPHAN_PREPARED_GRACE_MS <= now_ms;
  return row.status === "failed_retryable" && row.next_at_ms !== undefined && row.next_at_ms <= now_ms;
}

export function isDueForReconcile(row: OutboxRow, now_ms: number): boolean {
  if (row.reconcile_exhausted_at_ms !== undefined) return false;
  if (row.status === "accepted_by_provider") return row.updated_at_ms + ACCEPTED_RECONCILE_GRACE_MS <= now_ms;
  return (
    row.status === "sent_unknown" &&
    (row.reconcile_next_at_ms ?? 0) <= now_ms &&
    row.reconcile_attempts < MAX_RECONCILE_ATTEMPTS
  );
}
