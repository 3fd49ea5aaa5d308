import type { ApprovalItem, ChangeRecord, ExecutionResult } from "@plenvaro/contracts";
import { isApprovedChange, isWaitingChange } from "../changes/changes.ts";
import type { TxnRuntime } from "../runtime.ts";
import { termOf } from "./execution-snapshot.ts";

// A reply that tells of changes leaves after them. Each of them is approved on a card of its own.

export type ChildrenOutcome = { state: "applied" | "waiting" } | { state: "failed"; result: ExecutionResult };

interface Child {
  id: string;
  change: ChangeRecord | undefined;
  card: ApprovalItem | undefined;
}

/** The first of the reply's changes that isn't applied, if it is approved and this executor's to apply. */
export function nextChildToApply(runtime: TxnRuntime, reply: ApprovalItem): string | undefined {
  const { id, change, card } = firstUnapplied(runtime, reply) ?? {};
  return change && card && isApprovedChange(change) && !runtime.opts.timedElsewhere?.(card) ? id : undefined;
}

export function childrenOutcome(runtime: TxnRuntime, reply: ApprovalItem): ChildrenOutcome {
  const child = firstUnapplied(runtime, reply);
  if (!child) return { state: "applied" };
  const { id, change, card } = child;
  // The change of a rejected card stays staged, in case the card is opened again.
  const isPending = change && (isWaitingChange(change) || change.status === "applying") && card?.state !== "rejected";
  if (isPending) return { state: "waiting" };
  const message = `回复里说到的改动没有施行，所以没有发出去：${id}`;
  return { state: "failed", result: { status: "failed", error: { message } } };
}

function firstUnapplied({ store }: TxnRuntime, reply: ApprovalItem): Child | undefined {
  const ids = termOf(reply, "child_change_ids");
  for (const id of Array.isArray(ids) ? ids.map(String) : []) {
    const stored = store.getChange(id);
    const change = stored?.workspace_id === reply.workspace_id ? stored : undefined;
    if (change?.status !== "applied") return { id, change, card: store.getApproval(change?.approval_item_id ?? "") };
  }
  return undefined;
}
