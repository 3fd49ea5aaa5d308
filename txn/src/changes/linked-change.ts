import { MANDATE_DECIDER, type ApprovalItem, type ChangeRecord, type JsonValue } from "@plenvaro/contracts";
import { aboutChange, personActor, TXN_ACTOR } from "../announcing.ts";
import { closeChange, isWaitingChange, putHoldingBudget } from "./changes.ts";
import { assertAffordable, spendingOn } from "./edited-money.ts";
import { finalPayload } from "../execution/execution-snapshot.ts";
import { changeIdOf, hasText, recordOf } from "../cards/payload.ts";
import type { Announce, TxnRuntime } from "../runtime.ts";
import { TxnError } from "../txn-error.ts";

type NamingCard = Pick<ApprovalItem, "workspace_id" | "kind" | "payload">;

/** The change that was staged with the card. Naming another in its payload gives a card no hold on that one. */
export function linkedChange(runtime: TxnRuntime, item: ApprovalItem): ChangeRecord | undefined {
  const change = namedChange(runtime, item);
  return change?.workspace_id === item.workspace_id && change.approval_item_id === item.id ? change : undefined;
}

/** Notes on a change that has just been staged which card decides it. */
export function linkCard(runtime: TxnRuntime, item: ApprovalItem): void {
  const change = namedChange(runtime, item);
  if (change?.status !== "staged" || change.approval_item_id !== undefined) return;
  runtime.store.putChange({ ...change, approval_item_id: item.id });
}

/** Refuses a payload that names another workspace's change, or as its own the change of another card. */
export function assertOwnChanges(runtime: TxnRuntime, card: NamingCard & { id?: string | undefined }): void {
  const children = recordOf(card.payload)?.child_change_ids ?? [];
  // A reply whose changes can't be read would leave without waiting for them.
  if (!Array.isArray(children) || !children.every(hasText)) {
    throw new TxnError("invalid_input", "child_change_ids 要是一列变更 id");
  }
  for (const id of [changeIdOf(card) ?? [], children].flat()) {
    const workspace_id = runtime.store.getChange(id)?.workspace_id ?? card.workspace_id;
    if (workspace_id !== card.workspace_id) throw new TxnError("invalid_input", `变更不属于这个工作区：${id}`, { id });
  }
  const change = namedChange(runtime, card);
  if (change?.approval_item_id !== undefined && change.approval_item_id !== card.id) {
    throw new TxnError("invalid_input", `变更属于另一张卡：${change.id}`, { id: change.id });
  }
}

/** Refuses a new payload under which the card would say one thing and its change do another, or cost too much. */
export function assertFitsChange(runtime: TxnRuntime, item: ApprovalItem, payload: JsonValue): void {
  const change = linkedChange(runtime, item);
  if (!change) return;
  const { kind = change.kind, field = change.field, money } = recordOf(payload) ?? {};
  if (kind !== change.kind || field !== change.field || (money !== undefined && !change.money)) {
    throw new TxnError(
      "invalid_input",
      "改稿不能换改动的种类或字段，也不能给没有金额的改动加金额。要做就重新出一张卡。",
    );
  }
  assertAffordable(runtime, change, payload);
}

function namedChange({ store }: TxnRuntime, card: NamingCard): ChangeRecord | undefined {
  const id = card.kind === "staged_change" ? changeIdOf(card) : undefined;
  return id === undefined ? undefined : store.getChange(id);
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
  putHoldingBudget(runtime, {
    ...change,
    ...spendingOn(runtime, item, change),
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

/** Closes the change of an open card whose next version names another, and frees its budget. */
export function supersedeChange(
  runtime: TxnRuntime,
  announce: Announce,
  item: ApprovalItem,
  next: Pick<ApprovalItem, "payload">,
): void {
  if (changeIdOf(item) !== changeIdOf(next)) releaseLinkedChange(runtime, announce, item, "superseded");
}
