import { isApprovedApproval, type ApprovalItem, type ExecutionResult } from "@plenvaro/contracts";
import { holdsLock, targetBusy } from "./apply-queue.ts";
import { attemptFacts, recordApply } from "./apply-record.ts";
import { attempt } from "./attempt.ts";
import { isDue } from "../cards/card-lifetime.ts";
import { requireCard, updateCard } from "../cards/cards.ts";
import { draftKeyOf, isApprovedChange, isWaitingChange } from "../changes/changes.ts";
import { CHANGED_SINCE_APPROVAL, currentSnapshot, termOf } from "./execution-snapshot.ts";
import type { ApplyOptions } from "../ports.ts";
import type { TxnRuntime } from "../runtime.ts";

type ApplyChange = (change_id: string) => Promise<unknown>;

/** Sends an approved draft whose subject is locked. One that isn't due, or isn't approved any more, is left alone. */
export async function executeDraft(
  runtime: TxnRuntime,
  id: string,
  fencing_token: number,
  options: ApplyOptions,
  applyChange: ApplyChange,
): Promise<ApprovalItem> {
  const item = requireCard(runtime, id);
  if (!isApprovedApproval(item) || !isDue(runtime, item, options)) return item;
  const children = await applyChildren(runtime, item, applyChange);
  if (children === "waiting") return requireCard(runtime, id);
  const started = start(runtime, item, fencing_token);
  if (!started) return requireCard(runtime, id);
  const book = (result: ExecutionResult): Promise<ApprovalItem> => finishDraft(runtime, id, result, fencing_token);
  const settled = children === "applied" ? resultWithoutSending(runtime, started) : children;
  if (settled) return book(settled);
  const { skip_cancel_window } = options;
  const execution = { skip_cancel_window, fencing_token, idempotency_key: id };
  return attempt(runtime, async (signal) => runtime.opts.deliver(started, { ...execution, signal }), book);
}

/** What is to be booked for a draft that may not be sent, or that a person sends. */
function resultWithoutSending(runtime: TxnRuntime, item: ApprovalItem): ExecutionResult | undefined {
  if (currentSnapshot(runtime, item).hash !== item.execution_snapshot.hash) {
    return { status: "failed", error: { message: CHANGED_SINCE_APPROVAL } };
  }
  if (termOf(item, "manual_send") !== true) return undefined;
  return { status: "ok", outcome_ref: { type: "manual_send", id: item.id } };
}

/** Ends the sending of a draft by what came of it. */
function finishDraft(
  runtime: TxnRuntime,
  id: string,
  result: ExecutionResult,
  fencing_token: number,
): Promise<ApprovalItem> {
  return runtime.commit((announce) => {
    const item = requireCard(runtime, id);
    const isOurs = item.state === "applying" && holdsLock(runtime, draftKeyOf(item), fencing_token);
    // What was sent was sent, even if it has been given up or is to be tried again by now.
    const isNews = result.status === "ok" && item.state !== "applied";
    if (!isOurs && !isNews) return item;
    return recordApply(runtime, announce, item, attemptFacts(runtime, id), result);
  });
}

/** A reply that tells of changes leaves after them. */
async function applyChildren(
  runtime: TxnRuntime,
  item: ApprovalItem,
  applyChange: ApplyChange,
): Promise<"applied" | "waiting" | ExecutionResult> {
  const ids = termOf(item, "child_change_ids");
  for (const id of Array.isArray(ids) ? ids.map(String) : []) {
    const before = runtime.store.getChange(id);
    const card = runtime.store.getApproval(before?.approval_item_id ?? "");
    if (before && card && isApprovedChange(before) && !runtime.opts.timedElsewhere?.(card)) await applyChange(id);
    const child = runtime.store.getChange(id);
    if (child?.status === "applied") continue;
    // The change of a rejected card stays staged, in case the card is opened again.
    const canStillBe = child && (isWaitingChange(child) || child.status === "applying") && card?.state !== "rejected";
    if (canStillBe) return "waiting";
    return { status: "failed", error: { message: `回复里说到的改动没有施行，所以没有发出去：${id}` } };
  }
  return "applied";
}

/** Nothing when the approval that was found due has been taken back meanwhile, even if another stands in its place. */
function start(runtime: TxnRuntime, due: ApprovalItem, fencing_token: number): ApprovalItem | undefined {
  return runtime.tx(() => {
    const item = requireCard(runtime, due.id);
    const isSame =
      item.decision?.at === due.decision?.at && item.execution_snapshot.hash === due.execution_snapshot.hash;
    if (!isApprovedApproval(item) || !isSame) return undefined;
    if (!holdsLock(runtime, draftKeyOf(item), fencing_token)) throw targetBusy(runtime, draftKeyOf(item));
    return updateCard(runtime, item, { state: "applying" });
  });
}
