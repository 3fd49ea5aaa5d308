/*
 * Decides the members of a folded card one after another and returns one result for each, in the
 * order given. For each member the card is projected afresh, checked against the version that the
 * person saw, and its new token is passed on with the decision.
 */
import { ApiError, normalizeError, type BatchEntryResult, type DeskCaller, type FoldedDecision } from "@plenvaro/api";
import type { JsonValue } from "@plenvaro/contracts";
import { projectCard, type CardVersion } from "@plenvaro/deck/cards";
import { deciderIsLegitimate } from "@plenvaro/txn";
import { cards } from "../../cards/feature.ts";
import { assertPerson } from "../../cards/index.ts";
import { projectionFor, type DeskContext } from "./desk-cards.ts";

/** Each member is decided by itself: one that has changed since it was shown is refused, and stops no other. */
export async function decideFolded(
  desk: DeskContext,
  caller: DeskCaller,
  { members, action, reason }: FoldedDecision,
): Promise<BatchEntryResult[]> {
  // Outside the loop, so a caller who isn't a person fails the whole call rather than each member.
  assertPerson(caller);
  const { approvals } = await desk.brand.use(cards);
  // Approvals take a snooze as "defer", but `tokenFor` still gets the original action, because the
  // card lists its actions under that name.
  const decision = { action: action === "snooze" ? "defer" : action, via: "workstation", reason } as const;
  const results: BatchEntryResult[] = [];
  for (const member of members) {
    const { id } = member;
    try {
      const decision_token = tokenFor(desk, caller, member, action);
      results.push({ id, item: await approvals.decide(caller, id, { ...decision, decision_token }) });
    } catch (thrown) {
      const { code, message, details, status } = normalizeError(thrown);
      // Refusals such as a conflict only go into the results; failures of 500 and above are also
      // reported.
      if (status >= 500) desk.brand.server.report(`deciding the card ${id}`, thrown);
      results.push({ id, error: { code, message, details: details as JsonValue | undefined } });
    }
  }
  return results;
}

/** A folded card carries only its first member's token. For the others, the version says what the person saw. */
function tokenFor(
  desk: DeskContext,
  caller: DeskCaller,
  { id, version }: CardVersion,
  action: FoldedDecision["action"],
) {
  const item = desk.brand.cards.require(id);
  if (!deciderIsLegitimate(item, caller.person_id)) throw new ApiError("forbidden", "这张卡不是发给你决定的");
  // The position and labels are left blank, so this relies on the version not depending on them.
  const card = projectCard(item, { ...projectionFor(desk, caller), position_id: "", label: () => undefined });
  if (card.version !== version || card.decision_token === undefined) {
    throw new ApiError("conflict", "这张卡已经变了，刷新后再决定");
  }
  // Even an unchanged card may not offer this action; the wiring's reason, if there is one, tells
  // why.
  if (!card.available_actions.includes(action)) {
    throw new ApiError("conflict", card.wiring?.reason ?? "这张卡不能这样处理");
  }
  return card.decision_token;
}
