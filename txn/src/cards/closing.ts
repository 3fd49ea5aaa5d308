/*
 * Ends open approval cards without a decision, because a person takes one back or because its time
 * runs out, and changes the deadline of those that stay open. Withdrawal and both ways of expiry
 * meet in `close`, and their event is announced after it has run. Changes to a card are made
 * inside `runtime.commit`, on a card read within that commit.
 */
import {
  hasRealDeadline,
  isOpenApproval,
  OPEN_APPROVAL_STATES,
  type ApprovalItem,
  type JsonValue,
} from "@plenvaro/contracts";
import { aboutCard, personActor, TXN_ACTOR } from "../announcing.ts";
import { requireCard, updateCard } from "./cards.ts";
import { releaseLinkedChange } from "../changes/linked-change.ts";
import type { Announce, TxnRuntime } from "../runtime.ts";
import { TxnError } from "../txn-error.ts";

/**
 * A missing card or one that is no longer open throws here, while the expiry functions below
 * return `undefined` for both.
 */
export async function withdraw(runtime: TxnRuntime, id: string, by: string): Promise<ApprovalItem> {
  return runtime.commit((announce) => {
    const item = requireCard(runtime, id);
    if (!isOpenApproval(item)) {
      throw new TxnError("conflict", `状态 ${item.state} 不可撤回（已批准的只能反向变更）`);
    }
    const withdrawn = close(runtime, announce, item, "withdrawn", runtime.now());
    announce("approval.withdrawn", { ...aboutCard(item), actor: personActor(by), payload: { by } });
    return withdrawn;
  });
}

/** Closes the open cards whose time has passed. */
export async function expire(runtime: TxnRuntime, at: string = runtime.now()): Promise<ApprovalItem[]> {
  const expired: ApprovalItem[] = [];
  for (const { id, expires_at, kind, payload } of runtime.store.listApprovals({ state: OPEN_APPROVAL_STATES })) {
    if (expires_at === undefined) continue;
    // Such a card loses its `expires_at` instead of being closed, so the check above skips it in
    // later sweeps.
    if (!hasRealDeadline(kind, payload)) await retime(runtime, id, null);
    else if (Date.parse(expires_at) <= Date.parse(at)) {
      // A deadline equal to `at` has passed already. Each card gets its own commit, so those
      // closed earlier in the sweep don't depend on the later ones.
      const item = await runtime.commit((announce) => {
        const current = runtime.store.getApproval(id);
        // The card may have got more time while the sweep was publishing the events of those before it.
        return current?.expires_at === expires_at
          ? expireOpen(runtime, announce, current, { expires_at }, at)
          : undefined;
      });
      // Nothing comes back for a card that was closed or given another time since it was listed.
      if (item) expired.push(item);
    }
  }
  return expired;
}

/** Closes an open card before its time. */
export async function expireNow(runtime: TxnRuntime, id: string, reason: string): Promise<ApprovalItem | undefined> {
  return runtime.commit((announce) => {
    const item = runtime.store.getApproval(id);
    return item && expireOpen(runtime, announce, item, { reason }, runtime.now());
  });
}

/** Gives an open card another time to expire, or none. */
export async function retime(
  runtime: TxnRuntime,
  id: string,
  expires_at: string | null,
): Promise<ApprovalItem | undefined> {
  return runtime.commit((announce) => {
    const item = runtime.store.getApproval(id);
    if (!item || !isOpenApproval(item)) return undefined;
    // No deadline is `undefined` on the card but `null` in the argument and in the event. Without
    // this step, clearing a card that has no deadline would count as a change and be announced.
    const before = item.expires_at ?? null;
    const isPointless = expires_at !== null && !hasRealDeadline(item.kind, item.payload);
    if (expires_at === before || isPointless) return item;
    const payload = { before, after: expires_at };
    announce("approval.expiry_changed", { ...aboutCard(item), actor: TXN_ACTOR, payload });
    return updateCard(runtime, item, { expires_at: expires_at ?? undefined });
  });
}

/**
 * The payload tells the event why the card ended: the deadline that passed, or the reason given to
 * `expireNow`.
 */
function expireOpen(
  runtime: TxnRuntime,
  announce: Announce,
  item: ApprovalItem,
  payload: JsonValue,
  at: string,
): ApprovalItem | undefined {
  if (!isOpenApproval(item)) return undefined;
  const expired = close(runtime, announce, item, "expired", at);
  announce("approval.expired", { ...aboutCard(item), actor: TXN_ACTOR, payload });
  return expired;
}

/**
 * Doesn't look at the state itself, so callers must have made sure that the card is open.
 */
function close(
  runtime: TxnRuntime,
  announce: Announce,
  item: ApprovalItem,
  state: "withdrawn" | "expired",
  at: string,
): ApprovalItem {
  runtime.store.revokeTokensFor(item.id);
  releaseLinkedChange(runtime, announce, item, state);
  // The `updated_at` given here wins over the one that `updateCard` sets, so a card that a sweep
  // closes carries the time of the sweep.
  return updateCard(runtime, item, { state, updated_at: at });
}
