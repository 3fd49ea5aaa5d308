/*
 * Carries out an approved change and books what came of it on the change, its budget and its card.
 * executeChange compares the present state with the approved snapshot, marks the change as
 * applying, and only then calls applyChange. The outcome goes through finishChange, which decides
 * whether it still counts, to bookChange, which writes it. The caller must already hold the
 * target's lock, because both the start and the booking test its fencing token against the store.
 */
import {
  canonicalJson,
  referenceKey,
  type ApprovalItem,
  type ChangeRecord,
  type ChangeStatus,
  type ExecutionResult,
  type ExecutionSnapshot,
} from "@plenvaro/contracts";
import { aboutChange } from "../announcing.ts";
import { holdsLock, targetBusy } from "./apply-queue.ts";
import { attemptFacts, recordApply } from "./apply-record.ts";
import { answerOf, attempt } from "./attempt.ts";
import { mayApply } from "../cards/card-lifetime.ts";
import { updateCard } from "../cards/cards.ts";
import { applyKeyOf, isApprovedChange, putFreeingBudget, putHoldingBudget, requireChange } from "../changes/changes.ts";
import { boundRecipients, CHANGED_SINCE_APPROVAL, finalPayload, snapshotPayload } from "./execution-snapshot.ts";
import { isSameMoney, spendingOn } from "../changes/edited-money.ts";
import { afterOn } from "../changes/linked-change.ts";
import type { ApplyOptions } from "../ports.ts";
import { cumulativePct, pctOf } from "../changes/price-change.ts";
import type { Announce, TxnRuntime } from "../runtime.ts";
import { TxnError } from "../txn-error.ts";

const STATUS_AFTER: Record<ExecutionResult["status"], ChangeStatus> = {
  ok: "applied",
  failed: "failed",
  unknown: "unknown",
};

/** Applies a change whose target is locked. One that isn't due yet, or is held, is left as it is. */
export async function executeChange(
  runtime: TxnRuntime,
  change_id: string,
  fencing_token: number,
  options: ApplyOptions,
): Promise<ChangeRecord> {
  const change = requireChange(runtime, change_id);
  const item = change.approval && runtime.store.getApproval(change.approval.item_id);
  // The status alone isn't enough: closeChange and writeApprovedMarker keep a separate marker in
  // the store, and both must agree.
  if (!isApprovedChange(change) || !change.approval || !runtime.store.isMarkedApproved(change_id)) {
    throw new TxnError("not_approved", `变更状态 ${change.status} 不可施行`);
  }
  if (item && !mayApply(runtime, item, options)) return change;
  // This lookup may take a while, so it runs before the transaction in start. If it throws, the
  // change is still approved and can be taken up again. A refusal is booked only after start,
  // since finishChange accepts a failure with a token only for a change that is applying.
  const refusal = await refusalOf(runtime, change, item);
  const started = start(runtime, change, fencing_token);
  if (!started) return requireChange(runtime, change_id);

  const lock = { key: applyKeyOf(change), token: fencing_token };
  // The lock's key and token go along because ApplyQueue doesn't release a lock while
  // unstoredResults still lists its token.
  const book = (result: ExecutionResult): Promise<ChangeRecord> =>
    runtime.unstoredResults.storeOrKeep(lock, () => finishChange(runtime, change_id, result, fencing_token));
  if (refusal !== undefined) return book({ status: "failed", error: { message: refusal } });
  const { skip_cancel_window } = options;
  const execution = { skip_cancel_window, fencing_token, idempotency_key: change_id };
  // The async wrapper turns a direct throw of applyChange into a rejection, which attempt books as
  // unknown; otherwise the change would be left applying. A retry carries the same idempotency
  // key, the change's id.
  return attempt(runtime, async (signal) => runtime.opts.applyChange(started, { ...execution, signal }), book);
}

/** The snapshot of a change as it would be applied now. */
export function snapshotOfChange(
  runtime: TxnRuntime,
  change: ChangeRecord,
  item: ApprovalItem | undefined,
  record_version: string | undefined,
  mandate_hash: string,
): ExecutionSnapshot {
  // Attachments are sorted so that listing the same ones in another order doesn't look like a
  // difference from what was approved.
  const context = item && runtime.store.getContext(item.id);
  return runtime.snapshot({
    workspace: change.workspace_id,
    connection: context?.connection_id ?? "",
    target: referenceKey(change.target),
    record_version: record_version ?? "",
    recipients: item ? boundRecipients(item) : [],
    final_payload: item ? snapshotPayload(finalPayload(item)) : change.after,
    attachments: (context?.attachments ?? []).toSorted(),
    executor_version: runtime.policy.executor_version,
    mandate_hash,
  });
}

/** Ends a change by what came of it. `fencing_token` is that of whoever applied it; a reconciliation has none. */
export function finishChange(
  runtime: TxnRuntime,
  change_id: string,
  result: ExecutionResult,
  fencing_token?: number,
): Promise<ChangeRecord> {
  return runtime.commit((announce) => {
    const change = requireChange(runtime, change_id);
    // With a token, a result counts while the change is applying and the lock is still held;
    // without one, while it is unknown. So a failure that arrives after the change was booked as
    // unknown alters nothing, but a success does, and a second success is ignored.
    const isAwaited =
      fencing_token === undefined
        ? change.status === "unknown"
        : change.status === "applying" && holdsLock(runtime, applyKeyOf(change), fencing_token);
    // A success is recorded even if the change has been abandoned or queued for a retry by now.
    const isLateSuccess = result.status === "ok" && change.status !== "applied";
    if (isAwaited || isLateSuccess) bookChange(runtime, announce, change, result);
    return requireChange(runtime, change_id);
  });
}

/** Writes the outcome on the change and on its card. */
export function bookChange(
  runtime: TxnRuntime,
  announce: Announce,
  change: ChangeRecord,
  result: ExecutionResult,
): void {
  const { execution_id } = result;
  const status = STATUS_AFTER[result.status];
  const facts = change.apply ?? attemptFacts(runtime, change.id);
  const ended = { ...change, status, apply: { ...facts, execution_id }, updated_at: runtime.now() };
  // Only a certain failure frees the budget. An unknown outcome may have spent the money, so its
  // hold stays, and a success that comes after a failure takes the freed amount again.
  if (status === "failed") putFreeingBudget(runtime, ended);
  else putHoldingBudget(runtime, ended);
  announce(`change.${status}`, {
    ...aboutChange(change),
    actor: { kind: "system", id: runtime.policy.executor_id },
    payload: { execution_id: execution_id ?? null },
  });
  const item = change.approval && runtime.store.getApproval(change.approval.item_id);
  // A withdrawn card stays withdrawn unless the change went through after all. For other cards
  // recordApply turns an unknown outcome into apply_failed too, and the attempt's result keeps the
  // two apart.
  if (item && (item.state !== "withdrawn" || result.status === "ok")) {
    const { at, by_executor, idempotency_key } = facts;
    recordApply(runtime, announce, item, { at, by_executor, idempotency_key }, result);
  }
}

/** Why the change is not to be applied after all. */
async function refusalOf(
  runtime: TxnRuntime,
  change: ChangeRecord,
  item: ApprovalItem | undefined,
): Promise<string | undefined> {
  const { record_version, mandate_hash } = await answerOf(runtime, runtime.opts.currentOf(change));
  const snapshot = snapshotOfChange(runtime, change, item, record_version, mandate_hash);
  if (snapshot.hash !== change.execution_snapshot?.hash || (item && !matchesCard(runtime, change, item))) {
    return CHANGED_SINCE_APPROVAL;
  }
  const { cumulative_limit_pct = Infinity, approved_exception } = change.guardrail;
  // This change is approved and so already among the counted ones; it is left out by id and added
  // once. With others at 12% and a price going from 100 to 105, moved is 17, which a limit of 15
  // refuses unless a person approved the exception. Reaching the limit exactly passes.
  const moved = cumulativePct(runtime, change, runtime.now(), change.id) + pctOf(change);
  return moved > cumulative_limit_pct && !approved_exception
    ? `同一目标近期累计变动 ${Math.round(moved)}%，超过上限 ${cumulative_limit_pct}%，没有施行。`
    : undefined;
}

/** The snapshot freezes the card, but what is carried out is the change. */
function matchesCard(runtime: TxnRuntime, change: ChangeRecord, item: ApprovalItem): boolean {
  // When the card states no readable amount, spendingOn hands back the change's own money, so the
  // comparison holds.
  return (
    canonicalJson(afterOn(item, change)) === canonicalJson(change.after) &&
    isSameMoney(spendingOn(runtime, item, change).money, change.money)
  );
}

/** Marks the change as applying. Nothing when, while it was being checked, its approval was undone or the halt began. */
function start(runtime: TxnRuntime, examined: ChangeRecord, fencing_token: number): ChangeRecord | undefined {
  return runtime.tx(() => {
    const change = requireChange(runtime, examined.id);
    // The approval may have been undone and given again during the lookup, which leaves the status
    // looking the same. The time of approval and the snapshot hash tell the two apart.
    const isSame =
      change.approval?.at === examined.approval?.at &&
      change.execution_snapshot?.hash === examined.execution_snapshot?.hash;
    const item = change.approval && runtime.store.getApproval(change.approval.item_id);
    if (!isApprovedChange(change) || !isSame || (item && runtime.opts.isHeld?.(item))) return undefined;
    // The lease can run out during the lookup. Throwing here rolls nothing forward: the change
    // stays approved, and applyApproved treats the conflict as a busy target, not as a failure.
    if (!holdsLock(runtime, applyKeyOf(change), fencing_token)) throw targetBusy(runtime, applyKeyOf(change));
    const started: ChangeRecord = {
      ...change,
      status: "applying",
      apply: attemptFacts(runtime, change.id),
      updated_at: runtime.now(),
    };
    // Change and card become applying in the same transaction, before anything is sent out.
    runtime.store.putChange(started);
    if (item) updateCard(runtime, item, { state: "applying" });
    return started;
  });
}
