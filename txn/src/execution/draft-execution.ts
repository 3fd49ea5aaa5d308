import { isApprovedApproval, type ApprovalItem, type ExecutionResult } from "@plenvaro/contracts";
import { holdsLock, targetBusy } from "./apply-queue.ts";
import { attemptFacts, recordApply } from "./apply-record.ts";
import { attempt } from "./attempt.ts";
import { mayApply } from "../cards/card-lifetime.ts";
import { approvedStateOf, requireCard, updateCard } from "../cards/cards.ts";
import { draftKeyOf } from "../changes/changes.ts";
import { childrenOutcome } from "./child-changes.ts";
import { CHANGED_SINCE_APPROVAL, currentSnapshot, termOf } from "./execution-snapshot.ts";
import type { ApplyOptions, HeldBack } from "../ports.ts";
import type { TxnRuntime } from "../runtime.ts";

/**
 * Sends the draft that was found due, once its subject is locked. It is left alone if it is held by now, or its changes
 * are still to come.
 */
export async function executeDraft(
  runtime: TxnRuntime,
  due: ApprovalItem,
  fencing_token: number,
  options: ApplyOptions,
): Promise<ApprovalItem> {
  const { id } = due;
  const children = childrenOutcome(runtime, due);
  const started = children.state !== "waiting" && mayApply(runtime, due, options) && start(runtime, due, fencing_token);
  if (!started) return requireCard(runtime, id);
  const lock = { key: draftKeyOf(due), token: fencing_token };
  const book = (result: ExecutionResult | HeldBack): Promise<ApprovalItem> =>
    runtime.unstoredResults.storeOrKeep(lock, () => finishDraft(runtime, id, result, fencing_token));
  const settled = children.state === "failed" ? children.result : resultWithoutSending(runtime, started);
  if (settled) return book(settled);
  const { skip_cancel_window } = options;
  const execution = { skip_cancel_window, fencing_token, idempotency_key: id };
  const send = async (signal: AbortSignal) => runtime.opts.deliver(started, { ...execution, signal });
  return attempt(runtime, send, book);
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
  result: ExecutionResult | HeldBack,
  fencing_token: number,
): Promise<ApprovalItem> {
  return runtime.commit((announce) => {
    const item = requireCard(runtime, id);
    const isOurs = item.state === "applying" && holdsLock(runtime, draftKeyOf(item), fencing_token);
    if (result.status === "held") return isOurs ? updateCard(runtime, item, { state: approvedStateOf(item) }) : item;
    // A success is recorded even if the card has been abandoned or queued for a retry by now.
    const isLateSuccess = result.status === "ok" && item.state !== "applied";
    if (!isOurs && !isLateSuccess) return item;
    return recordApply(runtime, announce, item, attemptFacts(runtime, id), result);
  });
}

/** Marks the draft as applying. Nothing when its approval was undone meanwhile, even if it has been approved anew. */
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
