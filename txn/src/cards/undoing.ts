/*
 * Lets the person who decided a card take the decision back, or add a reason to it. A rejected or
 * deferred card is reopened; an approved one is unapproved, as long as its time window runs and it
 * has no apply record. Both go through takeBack, which asks undoable before and after the outward
 * check. askAgain then makes the card pending, stages a waiting change again and routes the card
 * with new tokens, under the same revision.
 */
import { isApprovedApproval, type ApprovalItem, type ChangeRecord, type OutwardCheck } from "@plenvaro/contracts";
import { aboutCard, personActor } from "../announcing.ts";
import { expiryOf, windowEndMs } from "./card-lifetime.ts";
import { isExecutable, updateCard } from "./cards.ts";
import { isApprovedChange, isWaitingChange, putHoldingBudget } from "../changes/changes.ts";
import { currentSnapshot } from "../execution/execution-snapshot.ts";
import { spendingOn } from "../changes/edited-money.ts";
import { afterOn, linkedChange } from "../changes/linked-change.ts";
import { route } from "./routing.ts";
import type { Announce, TxnRuntime } from "../runtime.ts";
import { TxnError } from "../txn-error.ts";

/**
 * The state of the card settles which kind applies, and only an unapproval has a time limit.
 */
export type UndoVerdict = { kind: "reopen" } | { kind: "unapprove"; until: string; seconds_left: number };

/** Until when an approval can be taken back; nothing when it can't be any more. */
export function unapproveUntil(runtime: TxnRuntime, item: ApprovalItem): string | undefined {
  const { state, decision, apply } = item;
  // Any apply record ends the window early, whatever it says.
  if ((state !== "approved" && state !== "approved_edited") || !isExecutable(item) || !decision || apply) {
    return undefined;
  }
  const change = linkedChange(runtime, item);
  // A card without a linked change is judged by its own state alone; a linked one must still be
  // approved.
  if (change && !isApprovedChange(change)) return undefined;
  const end = windowEndMs(runtime, item);
  // The end itself is outside the window: at exactly that instant the approval can no longer be
  // taken back.
  return Date.parse(runtime.now()) < end ? new Date(end).toISOString() : undefined;
}

/** How a person can take a decision back, if it is theirs. */
export function undoable(runtime: TxnRuntime, id: string, by: string): UndoVerdict | undefined {
  const item = runtime.store.getApproval(id);
  // This also covers a card that doesn't exist or has no decision, since undefined never equals
  // the person.
  if (item?.decision?.by !== by) return undefined;
  if (item.state === "rejected" || item.state === "deferred") return { kind: "reopen" };
  const until = unapproveUntil(runtime, item);
  if (until === undefined) return undefined;
  // Rounded up, so that 4,200 ms count as 5 seconds and the number doesn't reach 0 while time is
  // left.
  const seconds_left = Math.ceil((Date.parse(until) - Date.parse(runtime.now())) / 1_000);
  return { kind: "unapprove", until, seconds_left };
}

export function reopen(
  runtime: TxnRuntime,
  id: string,
  by: string,
  note: { reason: string },
): Promise<ApprovalItem | undefined> {
  return takeBack(runtime, "reopen", id, by, note);
}

export function unapprove(
  runtime: TxnRuntime,
  id: string,
  by: string,
  note: { reason: string },
): Promise<ApprovalItem | undefined> {
  return takeBack(runtime, "unapprove", id, by, note);
}

/** Adds the reason that the person left out when deciding. */
export async function annotate(
  runtime: TxnRuntime,
  id: string,
  by: string,
  input: { reason: string },
): Promise<ApprovalItem | undefined> {
  return runtime.commit((announce) => {
    const item = runtime.store.getApproval(id);
    const reason = input.reason.trim();
    // An undecided card or a blank reason gives nothing, while another person's decision throws. A
    // reason that is already there is replaced.
    if (!item?.decision || reason === "") return undefined;
    if (item.decision.by !== by) throw new TxnError("forbidden", "只有做这次决定的人能补理由");
    const payload = { reason, state: item.state, action: item.decision.action };
    announce("approval.reason_added", { ...aboutCard(item), actor: personActor(by), payload });
    return updateCard(runtime, item, { decision: { ...item.decision, reason } });
  });
}

async function takeBack(
  runtime: TxnRuntime,
  kind: UndoVerdict["kind"],
  id: string,
  by: string,
  { reason }: { reason: string },
): Promise<ApprovalItem | undefined> {
  const before = runtime.store.getApproval(id);
  // Spares the outward check when there is nothing to take back. The kind has to match as well:
  // reopen gives nothing for an approved card, even within its window.
  if (!before || undoable(runtime, id, by)?.kind !== kind) return undefined;
  const outward_check = await checkBeforeDecision(runtime, before);
  return runtime.commit((announce) => {
    const item = runtime.store.getApproval(id);
    // The window may have closed, or the card been decided anew, while its text was being examined.
    if (!item || undoable(runtime, id, by)?.kind !== kind || item.revision !== before.revision) return undefined;
    const payload = { reason, from: item.state };
    announce("approval.reopened", { ...aboutCard(item), actor: personActor(by), payload });
    return askAgain(runtime, announce, { ...item, outward_check });
  });
}

/** The check of the text that is on the card. An edit or a confirmation is undone together with its decision. */
async function checkBeforeDecision({ opts }: TxnRuntime, item: ApprovalItem): Promise<OutwardCheck | undefined> {
  // Only an approval is checked anew. A rejected or deferred card, or one that was never checked,
  // keeps what it has.
  const check = item.outward_check;
  if (!check || !isApprovedApproval(item)) return check;
  // Stands in when no checker is configured, when it returns nothing and when it throws, so a
  // failed check doesn't prevent the undo. The earlier hits stay visible.
  const unknown: OutwardCheck = { status: "flagged", hits: check.hits };
  try {
    return (await opts.outward?.recheck(item)) ?? unknown;
  } catch {
    // A text that nobody could examine is for the next person to look at.
    return unknown;
  }
}

function askAgain(runtime: TxnRuntime, announce: Announce, item: ApprovalItem): ApprovalItem {
  const now = runtime.now();
  // An expiry equal to now counts as overdue. The new one is then reckoned as if the card were
  // created now, though its stored created_at doesn't change.
  const isOverdue = item.expires_at !== undefined && Date.parse(item.expires_at) <= Date.parse(now);
  const open: ApprovalItem = {
    ...item,
    state: "pending",
    decision: undefined,
    routing: { ...item.routing, assignee: undefined },
    // The next sweep would close it before anybody could look at it.
    expires_at: isOverdue ? expiryOf(runtime, { ...item, created_at: now }) : item.expires_at,
  };
  // Taken from the card as reopened, and before route, whose tokens record the hash of this
  // snapshot.
  open.execution_snapshot = currentSnapshot(runtime, open);
  const change = linkedChange(runtime, open);
  // A change that no longer waits is left alone, but the card is routed all the same.
  if (change && isWaitingChange(change)) stageAgain(runtime, open, change);
  return route(runtime, announce, open);
}

function stageAgain(runtime: TxnRuntime, item: ApprovalItem, change: ChangeRecord): void {
  // The exception goes together with the approval; the rest of the guardrail stays.
  const { approved_exception: _, ...guardrail } = change.guardrail;
  runtime.store.unmarkApproved(change.id);
  // The card passed in has its decision cleared already, so the money and the after value are
  // worked out without it. approval and execution_snapshot are set to undefined because the spread
  // of the change would otherwise carry them over.
  putHoldingBudget(runtime, {
    ...change,
    ...spendingOn(runtime, item, change),
    after: afterOn(item, change),
    status: "staged",
    guardrail,
    approval: undefined,
    execution_snapshot: undefined,
    updated_at: runtime.now(),
  });
}
