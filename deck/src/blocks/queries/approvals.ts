/*
 * Turns the approval cards of the context into figures and lists: how many wait, how many were
 * decided, how many passed as proposed, what was refunded and what has ended. Each query filters
 * `approvals`, gives the cards that are left a time (creation, end or application), and leaves the
 * sorting into windows to the figure helpers. Nothing here changes a card or keeps state. Payloads
 * are read field by field through `recordOf` and `numberOf`, so a field that doesn't fit comes out
 * as undefined.
 */
import { type ApprovalItem, isOpenApproval, MANDATE_DECIDER } from "@plenvaro/contracts";
import { numberOf, recordOf } from "@plenvaro/contracts/text";
import { pointsOf, ratioFrom, scalar, scalarFrom } from "../figures.ts";
import type { ListPayload, ScalarPayload } from "../payloads.ts";
import type { QueryContext } from "../query-context.ts";
import { inWindow, type RangeWindows } from "../windows.ts";
import { newestFirst, query, type QueryDef } from "./query.ts";

const MAX_RECORDS = 50;

/**
 * Two kinds are in play: the card's own and the one inside its payload. The inner one counts only
 * on a staged change, so an `outbound_draft` whose payload says "refund" still gives undefined.
 */
export function changeKindOf({ kind, payload }: Pick<ApprovalItem, "kind" | "payload">): string | undefined {
  const changeKind = recordOf(payload).kind;
  return kind === "staged_change" && typeof changeKind === "string" ? changeKind : undefined;
}

/**
 * Takes the first figure that can be read: the worth in the base currency, then the amount as
 * charged, then the one in `after`. Only the first is sure to be in the base currency, so callers
 * that add amounts up must check the currency before, as `isPaidRefund` does.
 */
export function refundAmount({ payload }: Pick<ApprovalItem, "payload">): number | undefined {
  const { money, after } = recordOf(payload);
  const { amount_base, amount } = recordOf(money);
  return numberOf(amount_base) ?? numberOf(amount) ?? numberOf(recordOf(after).refund_amount);
}

/** When a card stopped waiting. */
function endedAt({ decision, updated_at }: ApprovalItem): string {
  // A card may end without a decision; its last update then stands in for the end.
  return decision?.at ?? updated_at;
}

/** When an applied card was carried out. */
export function appliedTimeOf({ apply, updated_at }: ApprovalItem): string {
  // Takes the last attempt that worked, so a failed one before or after it doesn't shift the date.
  // With no such attempt, the last update stands in.
  return apply?.attempts.findLast(({ result }) => result === "ok")?.at ?? updated_at;
}

/** How many cards wait now, against how many did when the previous window ended. The spark shows those that came in. */
function backlog(cards: readonly ApprovalItem[], windows: RangeWindows): ScalarPayload {
  const then = windows.previous.to;
  // Rebuilds the past count from today's cards. With a previous window that ended on Tuesday, a
  // card created on Monday and decided on Wednesday waited then, though it no longer does. One
  // created exactly at the boundary doesn't count; one that ended exactly there does.
  const waitedThen = cards.filter(
    (card) => Date.parse(card.created_at) < then && (isOpenApproval(card) || Date.parse(endedAt(card)) >= then),
  );
  // A draft that was rewritten is one reply, not two.
  const latest = cards.filter(({ links }) => links.superseded_by === undefined);
  const arrivals = pointsOf(latest, ({ created_at }) => created_at);
  // Both counts are a state at one instant, which no sum over a window would give, so `scalarFrom`
  // supplies only the spark.
  return scalar(cards.filter(isOpenApproval).length, waitedThen.length, scalarFrom(arrivals, windows).spark);
}

function ofKind({ approvals }: QueryContext, kind: string): ApprovalItem[] {
  // Blocked cards drop out here, and so from both counts and the spark of the backlog.
  return approvals.filter((card) => card.kind === kind && card.state !== "blocked");
}

/** A deferral decides nothing. */
function decidedByPeople({ approvals }: QueryContext): ApprovalItem[] {
  // A card decided under a mandate is left out too, so that the rate of unedited approvals
  // measures people only.
  return approvals.filter(({ decision }) => decision && decision.by !== MANDATE_DECIDER && decision.action !== "defer");
}

function approvedAsProposed(ctx: QueryContext, windows: RangeWindows): ScalarPayload {
  const decided = decidedByPeople(ctx);
  const unedited = decided.filter(({ decision }) => decision?.action === "approve");
  // The unedited cards are a subset of the decided ones and both are dated by `endedAt`, so a card
  // falls into the same window on both sides. Three plain approvals among four decisions come out
  // as 3 against 4.
  return ratioFrom(pointsOf(unedited, endedAt), pointsOf(decided, endedAt), windows);
}

/** Refunds in a foreign currency count only where the card gives their worth in the base currency. */
export function isPaidRefund(card: ApprovalItem, base_currency: string): boolean {
  // Being approved isn't enough: the money counts once the card has been applied.
  if (card.state !== "applied" || changeKindOf(card) !== "refund") return false;
  // A card that names no currency is taken to be in the base one. With a base of USD, a EUR refund
  // without `amount_base` is refused, because its bare amount would otherwise be added up as
  // dollars.
  const { amount_base, currency = base_currency } = recordOf(recordOf(card.payload).money);
  return numberOf(amount_base) !== undefined || currency === base_currency;
}

function refundsPaid(ctx: QueryContext, windows: RangeWindows): ScalarPayload {
  const paid = ctx.approvals.filter((card) => isPaidRefund(card, ctx.base_currency));
  // A paid refund whose amount can't be read adds 0 instead of spoiling the sum.
  const points = pointsOf(paid, appliedTimeOf, (card) => refundAmount(card) ?? 0);
  return scalarFrom(points, windows, ctx.base_currency);
}

function records({ approvals }: QueryContext, { current }: RangeWindows): ListPayload {
  // Deferred cards are ruled out by name, since a deferral may carry a decision time without
  // having settled anything.
  const ended = approvals.filter(
    (card) => !isOpenApproval(card) && card.state !== "deferred" && inWindow(Date.parse(endedAt(card)), current),
  );
  // Sorting comes before the cut, so the 50 kept are the latest to end.
  const shown = newestFirst(ended, endedAt).slice(0, MAX_RECORDS);
  return {
    rows: shown.map((card) => ({
      id: card.id,
      at: endedAt(card),
      title: card.title,
      kind: card.kind,
      state: card.state,
    })),
  };
}

export const APPROVAL_QUERIES: readonly QueryDef[] = [
  query("approvals.pending_replies", "approvals", "scalar", (ctx, windows) =>
    backlog(ofKind(ctx, "outbound_draft"), windows),
  ),
  query("approvals.pending_changes", "approvals", "scalar", (ctx, windows) =>
    backlog(ofKind(ctx, "staged_change"), windows),
  ),
  query("approvals.decided", "approvals", "scalar", (ctx, windows) =>
    scalarFrom(pointsOf(decidedByPeople(ctx), endedAt), windows),
  ),
  query("approvals.as_proposed_rate", "approvals", "scalar", approvedAsProposed),
  query("refunds.paid", "approvals", "scalar", refundsPaid),
  query("records.timeline", "approvals", "list", records),
];
