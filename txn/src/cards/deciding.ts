/*
 * Takes a decision on an approval card from the check of its token to the application of what was
 * approved. `decide` checks the card, has a flagged text examined outside the commit, then checks
 * again and stores the used token, the decision and the new state in one commit. Applying starts
 * only when that commit is through. `decideBatch` takes each card along the same path, one after
 * the other.
 */
import {
  isApprovedApproval,
  isOpenApproval,
  MANDATE_DECIDER,
  type ApprovalDecision,
  type ApprovalItem,
  type ApprovalState,
  type DecisionAction,
  type DecisionInput,
  type DecisionToken,
  type JsonValue,
  type OutwardCheck,
} from "@plenvaro/contracts";
import { messageOf } from "@quorvane-ai/kiv-error";
import { aboutCard, personActor } from "../announcing.ts";
import { applyApproved } from "../execution/applying.ts";
import { requireCard, updateCard } from "./cards.ts";
import { putFreeingBudget } from "../changes/changes.ts";
import { deciderIsLegitimate } from "./escalation-trail.ts";
import { currentSnapshot, matchesSnapshot } from "../execution/execution-snapshot.ts";
import { assertFitsChange, assertOwnChanges, linkedChange, writeApprovedMarker } from "../changes/linked-change.ts";
import { hasReadableHold } from "./hold-time.ts";
import { hasText, recordOf, wordingOf } from "./payload.ts";
import { isBlocked, runPrecheck } from "./precheck.ts";
import type { TxnRuntime } from "../runtime.ts";
import { TxnError } from "../txn-error.ts";

/**
 * Also serves as the list of valid actions: `decidable` refuses one that has no entry here.
 */
const STATE_AFTER: Record<DecisionAction, ApprovalState> = {
  approve: "approved",
  approve_edited: "approved_edited",
  reject: "rejected",
  defer: "deferred",
};

/**
 * These two limits shorten the error message alone. The details of the error hold every hit in
 * full.
 */
const SHOWN_HITS = 3;
const SHOWN_QUOTE_LENGTH = 60;

/** Records what a person decided, and lets an approved card be applied. */
export async function decide(runtime: TxnRuntime, id: string, by: string, input: DecisionInput): Promise<ApprovalItem> {
  // This first pass refuses a hopeless decision before any text is examined. Its token is ignored,
  // since the commit reads it anew.
  const { item: examined } = decidable(runtime, id, by, input);
  const outward_check = await passOutwardGate(runtime, examined, by, input);
  const decided = await runtime.commit((announce) => {
    // Somebody may have decided or revised the card while its text was being examined.
    const { item, token } = decidable(runtime, id, by, input);
    const at = runtime.now();
    const { action, via } = input;
    // Stored in the same commit as the decision, so `decidable` refuses this token from then on.
    runtime.store.putToken({ ...token, used: { at, by, action } });
    // The card keeps its own `payload` even after an edit. The edited one is stored in
    // `decision.edited_payload`.
    const next = { ...item, state: STATE_AFTER[action], decision: decisionOf(item, by, at, input), outward_check };
    if (action === "defer") next.snooze_count = (item.snooze_count ?? 0) + 1;
    // The snapshot is computed from the decided card, not from the one that was read, so an edit
    // is already part of what it is given.
    const stored = updateCard(runtime, next, { execution_snapshot: currentSnapshot(runtime, next) });
    const payload = { approval_id: id, action, via, revision: item.revision };
    announce("approval.decided", { ...aboutCard(item), actor: personActor(by), payload });

    if (isApprovedApproval(stored)) writeApprovedMarker(runtime, announce, stored, by, at);
    const change = linkedChange(runtime, stored);
    // Rejecting doesn't require a staged change, so one with another status can turn up here and
    // is left as it is.
    if (action === "reject" && change?.status === "staged") putFreeingBudget(runtime, change);
    return stored;
  });
  // Runs after the commit, so an error from here reaches the caller while the decision stays
  // stored.
  if (isApprovedApproval(decided)) await applyApproved(runtime, decided);
  return decided;
}

export type BatchResult = { id: string; item: ApprovalItem } | { id: string; error: TxnError };

/** Decides cards of one kind and role alike. One that can't be decided doesn't stop the others. */
export async function decideBatch(
  runtime: TxnRuntime,
  entries: readonly { id: string; decision_token: string }[],
  by: string,
  input: Omit<DecisionInput, "decision_token" | "via">,
): Promise<BatchResult[]> {
  // All cards are loaded and compared before the first decision, so a missing card or a mixed
  // batch throws with nothing decided. An empty batch gives an empty list.
  const items = entries.map(({ id }) => requireCard(runtime, id));
  if (items.some(({ kind, role_id }) => kind !== items[0]?.kind || role_id !== items[0].role_id)) {
    throw new TxnError("invalid_input", "批量决定不跨 kind / role");
  }
  const results: BatchResult[] = [];
  for (const { id, decision_token } of entries) {
    try {
      results.push({ id, item: await decide(runtime, id, by, { ...input, decision_token, via: "batch" }) });
    } catch (error) {
      // Other errors are wrapped as `conflict`, so a caller finds a `TxnError` in every failed
      // result.
      results.push({ id, error: error instanceof TxnError ? error : new TxnError("conflict", messageOf(error)) });
    }
  }
  return results;
}

/** The card and the token, if this person can decide it in this way now. */
function decidable(
  runtime: TxnRuntime,
  id: string,
  by: string,
  { decision_token, action, edited_payload, selected_option_id }: DecisionInput,
): { item: ApprovalItem; token: DecisionToken } {
  const item = requireCard(runtime, id);
  const token = runtime.store.getToken(id, decision_token);
  // A token that doesn't exist fails here too, as its person is `undefined`. This comes before the
  // state check, so a person who may not decide the card isn't told its state.
  if (token?.person !== by || !deciderIsLegitimate(item, by)) {
    throw new TxnError("forbidden", "这张卡不是发给你决定的");
  }
  if (!isOpenApproval(item)) throw new TxnError("conflict", `状态 ${item.state} 不可决定`);
  // A token holds for the version it was made for: one for revision 2 is refused once the card is
  // at revision 3, and so is one whose snapshot hash differs.
  const isCurrent = token.revision === item.revision && token.snapshot_hash === item.execution_snapshot.hash;
  const isDelivered = item.deliveries.some(
    (entry) => entry.decision_token === decision_token && entry.status === "sent",
  );
  if (token.revoked || token.used || !isCurrent || !isDelivered) {
    throw new TxnError("conflict", "这张卡已经变了，刷新后再决定");
  }
  // `isCurrent` compares the token with the hash stored on the card. This compares the card itself
  // with its snapshot, which catches content that changed without a new revision.
  if (!matchesSnapshot(runtime, item)) {
    throw new TxnError("conflict", "这张卡的内容在发给你之后被改过，不能决定。撤回后重新出一张卡。");
  }
  // `in` would also accept inherited names such as "toString".
  if (!Object.hasOwn(STATE_AFTER, action)) throw new TxnError("invalid_input", "action 不是可用的决定");
  if (selected_option_id !== undefined && !offersOption(item, selected_option_id)) {
    throw new TxnError("invalid_input", "selected_option_id 不是这张卡的选项");
  }
  // Only approvals go through this, so a proposer who may not approve a card can still reject or
  // defer it.
  if (isApproval(action)) assertApprovable(runtime, item, by);
  if (action === "approve_edited") assertValidEdit(runtime, item, edited_payload);
  return { item, token };
}

/** A card that lists no options takes any id: its kind knows what they mean. */
function offersOption({ options = [], payload }: ApprovalItem, id: string): boolean {
  // Options can stand on the card, in its payload or in both, and all of them count. Those without
  // a text as `id` are dropped, so a list with no usable id is treated like no list.
  const inPayload = recordOf(payload)?.options;
  const ids = [...options, ...(Array.isArray(inPayload) ? inPayload : [])]
    .map((option) => recordOf(option)?.id)
    .filter(hasText);
  return ids.length === 0 || ids.includes(id);
}

/** An edit has to pass the checks that would have stopped it as a proposal. */
function assertValidEdit(runtime: TxnRuntime, item: ApprovalItem, payload: JsonValue | undefined): void {
  if (payload === undefined || !hasReadableHold(payload)) {
    throw new TxnError("invalid_input", "改后的内容缺失，或者里面的发送时间读不出来");
  }
  // Only "block" stops an edit. An outcome of "review" passes, because a person is looking at it
  // right now.
  const precheck = runPrecheck({ kind: item.kind, payload });
  if (isBlocked(precheck)) throw new TxnError("invalid_input", "改后的内容里有密钥，去掉后再批准", precheck.precheck);
  assertOwnChanges(runtime, { ...item, payload });
  assertFitsChange(runtime, item, payload);
}

function assertApprovable(runtime: TxnRuntime, item: ApprovalItem, by: string): void {
  if (item.routing.separation_of_duties && item.proposer.kind === "person" && item.proposer.id === by) {
    throw new TxnError("forbidden", "提的人不能自己批准这张卡");
  }
  // A card without a linked change passes. Otherwise the change must still be staged, even if the
  // card itself is open.
  const change = linkedChange(runtime, item);
  if (change && change.status !== "staged") throw new TxnError("conflict", `变更状态 ${change.status} 不可批准`);
}

/** The outward check that the card keeps. A flagged text leaves only when a person has fixed or confirmed it. */
async function passOutwardGate(
  runtime: TxnRuntime,
  item: ApprovalItem,
  by: string,
  { action, edited_payload, confirm_outward }: DecisionInput,
): Promise<OutwardCheck | undefined> {
  const stored = item.outward_check;
  // Rejecting or deferring sends nothing, so the flagged check stays on the card unchanged.
  if (stored?.status !== "flagged" || !isApproval(action)) return stored;
  const ofEdit = action === "approve_edited" ? await recheck(runtime, item, edited_payload) : undefined;
  // The old finding holds when there is no new one: for an unedited approval, without a checker,
  // or when the checker failed.
  const check = ofEdit ?? stored;
  if (check.status === "clean") return check;
  // An approval under `MANDATE_DECIDER` can't confirm a flagged text, even with `confirm_outward`
  // set.
  if (confirm_outward && by !== MANDATE_DECIDER) {
    return { ...check, status: "confirmed", confirmed_by: by, confirmed_at: runtime.now() };
  }
  // With five hits, the message quotes the first three, each cut to 60 characters, and `hits`
  // lists all five.
  const shown = check.hits
    .slice(0, SHOWN_HITS)
    .map(({ quote, message }) => `「${quote.slice(0, SHOWN_QUOTE_LENGTH)}」${message}`);
  throw new TxnError("conflict", `对外文字检查没过：${shown.join("；")}。先改掉，或者在卡上看过后确认照这样发。`, {
    reason: "OUTWARD_CHECK",
    hits: check.hits.map((hit) => ({ ...hit })),
  });
}

async function recheck(
  runtime: TxnRuntime,
  item: ApprovalItem,
  payload: DecisionInput["edited_payload"],
): Promise<OutwardCheck | undefined> {
  try {
    // The `await` matters: without it a rejected promise would leave the function without passing
    // through the `catch`.
    return await runtime.opts.outward?.recheck(item, payload);
  } catch {
    // A text that nobody could examine stays flagged, and the person can still confirm it.
    return undefined;
  }
}

function decisionOf(item: ApprovalItem, by: string, at: string, input: DecisionInput): ApprovalDecision {
  const { action, via, reason, edited_payload, selected_option_id, followed } = input;
  const decision = { action, by, at, via, reason, selected_option_id, followed };
  // An edited payload that comes with any other action is not recorded.
  if (action !== "approve_edited" || edited_payload === undefined) return decision;
  const [before, after] = [wordingOf(item.payload), wordingOf(edited_payload)];
  // An edit that leaves the wording alone, say one that only moves `hold_until`, gets no diff, and
  // neither does one where either wording can't be read.
  const isReworded = before !== undefined && after !== undefined && before !== after;
  return { ...decision, edited_payload, edit_diff: isReworded ? { before, after } : undefined };
}

function isApproval(action: DecisionAction): boolean {
  return action === "approve" || action === "approve_edited";
}
