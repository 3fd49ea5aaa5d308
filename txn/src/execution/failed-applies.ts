/*
 * Takes a card out of apply_failed, either back to its approved state for another attempt or to
 * withdrawn. Both ways check the state and write inside one commit callback. A retry calls the
 * applier only once that commit has ended, while giving up applies nothing.
 */
import { isApprovedApproval, type ApprovalItem } from "@plenvaro/contracts";
import { aboutCard, personActor } from "../announcing.ts";
import { approvedStateOf, requireCard, updateCard } from "../cards/cards.ts";
import { putHoldingBudget } from "../changes/changes.ts";
import { linkedChange, releaseLinkedChange, writeApprovedMarker } from "../changes/linked-change.ts";
import type { TxnRuntime } from "../runtime.ts";
import { TxnError } from "../txn-error.ts";

/** Applies a card again that failed. */
export async function retryApply(runtime: TxnRuntime, id: string, by: string): Promise<ApprovalItem> {
  const { applier } = runtime;
  const item = await runtime.commit((announce) => {
    const failed = requireCard(runtime, id);
    if (failed.state !== "apply_failed") throw new TxnError("conflict", `状态 ${failed.state} 不可重试施行`);
    if (!applier) throw new TxnError("invalid_input", "未接入执行器");
    const change = linkedChange(runtime, failed);
    // A card without a linked change passes. An unknown change may already have taken effect, so
    // it must be reconciled before it can be tried again.
    if (change && change.status !== "failed") {
      const next = change.status === "unknown" ? "，先对账" : "";
      throw new TxnError("conflict", `变更状态 ${change.status} 不可重试施行${next}`);
    }
    if (runtime.opts.isHeld?.(failed)) throw new TxnError("halted", "现在处于急停中，解除后再重试");
    // The earlier decision stays on the card, so nobody has to approve it anew.
    const approved = updateCard(runtime, failed, { state: approvedStateOf(failed) });
    const { decision } = approved;
    if (change && decision) {
      putHoldingBudget(runtime, change);
      // The window to take the approval back was that of the first attempt.
      writeApprovedMarker(runtime, announce, approved, decision.by, decision.at);
    }
    announce("approval.retried", { ...aboutCard(approved), actor: personActor(by), payload: { by } });
    return approved;
  });
  // A late answer to the earlier attempt may have ended the card while the events were being published.
  if (isApprovedApproval(requireCard(runtime, id))) await applier?.(item);
  // Read anew, because the applier or a late answer may have moved the card on since the commit.
  return requireCard(runtime, id);
}

/** Gives a card up that failed. */
export async function abandonApply(
  runtime: TxnRuntime,
  id: string,
  by: string,
  note: string,
): Promise<ApprovalItem | undefined> {
  return runtime.commit((announce) => {
    const item = runtime.store.getApproval(id);
    // A missing card gives undefined too, before anything is written, so a repeated call changes
    // nothing.
    if (item?.state !== "apply_failed") return undefined;
    const attempt = {
      at: runtime.now(),
      by_executor: `person:${by}`,
      idempotency_key: id,
      result: "failed" as const,
      error: note,
    };
    runtime.store.revokeTokensFor(id);
    releaseLinkedChange(runtime, announce, item, "withdrawn");
    const payload = { by, reason: "send_abandoned" };
    announce("approval.withdrawn", { ...aboutCard(item), actor: personActor(by), payload });
    // Earlier attempts are kept: a card with two gets a third, and one without any gets a list of
    // one.
    const apply = { ...item.apply, attempts: [...(item.apply?.attempts ?? []), attempt] };
    return updateCard(runtime, item, { state: "withdrawn", apply });
  });
}
