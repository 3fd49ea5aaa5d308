import {
  MANDATE_DECIDER,
  type ApprovalItem,
  type ChangeRecord,
  type ChangeStatus,
  type JsonValue,
} from "@plenvaro/contracts";
import { aboutChange, personActor, TXN_ACTOR } from "./announcing.ts";
import { finalPayload } from "./execution-snapshot.ts";
import { changeIdOf, recordOf } from "./payload.ts";
import type { Announce, TxnRuntime } from "./runtime.ts";

/** Approved, and not being applied yet. */
export const APPROVED_CHANGE_STATUSES = ["approved", "auto_approved"] as const satisfies ChangeStatus[];

const UNFINISHED: readonly ChangeStatus[] = ["staged", ...APPROVED_CHANGE_STATUSES];

export function isApprovedChange({ status }: ChangeRecord): boolean {
  return (APPROVED_CHANGE_STATUSES as readonly ChangeStatus[]).includes(status);
}

export function linkedChange(runtime: TxnRuntime, item: ApprovalItem): ChangeRecord | undefined {
  const id = item.kind === "staged_change" ? changeIdOf(item) : undefined;
  return id === undefined ? undefined : runtime.store.getChange(id);
}

/** Notes on the change which card decides it. */
export function linkCard(runtime: TxnRuntime, item: ApprovalItem): void {
  const change = linkedChange(runtime, item);
  if (change) runtime.store.putChange({ ...change, approval_item_id: item.id });
}

/** Lets the executor apply the change that an approved card stands for. */
export function writeApprovedMarker(
  runtime: TxnRuntime,
  announce: Announce,
  item: ApprovalItem,
  by: string,
  at: string,
): void {
  const change = linkedChange(runtime, item);
  if (!change) return;
  const byMandate = by === MANDATE_DECIDER;
  const status = byMandate ? "auto_approved" : "approved";
  const approved_exception = change.guardrail.verdict === "require_review";
  runtime.store.putChange({
    ...change,
    after: afterOn(item, change),
    status,
    guardrail: byMandate ? change.guardrail : { ...change.guardrail, approved_exception },
    approval: { item_id: item.id, by, at },
    execution_snapshot: item.execution_snapshot,
    updated_at: at,
  });
  runtime.store.markApproved(change.id);
  announce("change.approved", {
    ...aboutChange(change),
    actor: byMandate ? { kind: "system", id: MANDATE_DECIDER } : personActor(by),
    payload: { item_id: item.id, status },
  });
}

/** What the card says that the change is to bring about, edits included. */
export function afterOn(item: ApprovalItem, change: ChangeRecord): JsonValue {
  const after = recordOf(finalPayload(item))?.after;
  return after === undefined ? change.after : after;
}

/** Closes the change of a card that is closed without having been applied, and frees its budget. */
export function releaseLinkedChange(
  runtime: TxnRuntime,
  announce: Announce,
  item: ApprovalItem,
  status: "withdrawn" | "superseded" | "expired",
): void {
  const change = linkedChange(runtime, item);
  if (!change || !UNFINISHED.includes(change.status)) return;
  closeChange(runtime, change, status);
  announce(`change.${status}`, {
    ...aboutChange(change),
    actor: TXN_ACTOR,
    payload: { reason: status },
  });
}

/** The open card is about to stand for something else: what it stood for must not keep its budget. */
export function supersedeChange(
  runtime: TxnRuntime,
  announce: Announce,
  item: ApprovalItem,
  next: Pick<ApprovalItem, "payload">,
): void {
  if (changeIdOf(item) !== changeIdOf(next)) releaseLinkedChange(runtime, announce, item, "superseded");
}

/** Writes a change that isn't going to be applied any more. */
export function closeChange(runtime: TxnRuntime, change: ChangeRecord, status: ChangeStatus): ChangeRecord {
  const closed = { ...change, status, updated_at: runtime.now() };
  runtime.store.unmarkApproved(change.id);
  return letBudgetGo(runtime, closed);
}

/** Stores the change with its budget free for others. */
export function letBudgetGo(runtime: TxnRuntime, change: ChangeRecord): ChangeRecord {
  const { reservation } = change;
  const freed = reservation ? { ...change, reservation: { ...reservation, released: true } } : change;
  runtime.store.releaseReservation(change.id);
  runtime.store.putChange(freed);
  return freed;
}

/** Stores the change with its budget held again. */
export function holdBudget(runtime: TxnRuntime, change: ChangeRecord): ChangeRecord {
  if (!change.reservation) {
    runtime.store.putChange(change);
    return change;
  }
  const { counter, amount } = change.reservation;
  const held = { ...change, reservation: { counter, amount } };
  runtime.store.reserve(counter, change.id, amount);
  runtime.store.putChange(held);
  return held;
}
