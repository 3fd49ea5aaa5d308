import { referenceKey, type ApprovalItem, type ChangeRecord, type ChangeStatus } from "@plenvaro/contracts";
import type { TxnRuntime } from "../runtime.ts";
import { TxnError } from "../txn-error.ts";

export function requireChange({ store }: TxnRuntime, id: string): ChangeRecord {
  const change = store.getChange(id);
  if (!change) throw new TxnError("not_found", `变更不存在：${id}`, { id });
  return change;
}

/** Approved, and not being applied yet. */
export function isApprovedChange({ status }: ChangeRecord): boolean {
  return status === "approved" || status === "auto_approved";
}

/** Nobody has begun to apply it, and it can still be taken back. */
export function isWaitingChange(change: ChangeRecord): boolean {
  return change.status === "staged" || isApprovedChange(change);
}

/** What nobody else may apply to at the same time. */
export function applyKeyOf({ target, kind }: Pick<ChangeRecord, "target" | "kind">): string {
  return `${referenceKey(target)}|${kind}`;
}

export function draftKeyOf({ subject }: Pick<ApprovalItem, "subject">): string {
  return applyKeyOf({ target: subject.object, kind: "outbound_draft" });
}

/** Stores a change that isn't going to be applied any more. */
export function closeChange(runtime: TxnRuntime, change: ChangeRecord, status: ChangeStatus): ChangeRecord {
  const closed = { ...change, status, updated_at: runtime.now() };
  runtime.store.unmarkApproved(change.id);
  return putFreeingBudget(runtime, closed);
}

/** Stores the change with its budget free for others. */
export function putFreeingBudget(runtime: TxnRuntime, change: ChangeRecord): ChangeRecord {
  const { reservation } = change;
  const freed = reservation ? { ...change, reservation: { ...reservation, released: true } } : change;
  runtime.store.releaseReservation(change.id);
  runtime.store.putChange(freed);
  return freed;
}

/** Stores the change with its budget held again. */
export function putHoldingBudget(runtime: TxnRuntime, change: ChangeRecord): ChangeRecord {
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
