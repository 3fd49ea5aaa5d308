import { MANDATE_DECIDER, type ApprovalItem, type ChangeRecord, type JsonValue } from "@plenvaro/contracts";
import { aboutChange, personActor, TXN_ACTOR } from "../announcing.ts";
import { closeChange, isWaitingChange } from "./changes.ts";
import { finalPayload } from "../execution/execution-snapshot.ts";
import { changeIdOf, recordOf } from "../cards/payload.ts";
import type { Announce, TxnRuntime } from "../runtime.ts";

export function linkedChange(runtime: TxnRuntime, item: ApprovalItem): ChangeRecord | undefined {
  const id = item.kind === "staged_change" ? changeIdOf(item) : undefined;
  return id === undefined ? undefined : runtime.store.getChange(id);
}

/** Notes on the change which card decides it. */
export function linkCard(runtime: TxnRuntime, item: ApprovalItem): void {
  const change = linkedChange(runtime, item);
  if (change?.status === "staged") runtime.store.putChange({ ...change, approval_item_id: item.id });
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
    updated_at: item.updated_at,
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
  if (!change || !isWaitingChange(change)) return;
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
