/*
 * Turns the answer on a promotion card into a change of the tag's policy. The card is first
 * checked and its policy ensured, then answerOf reduces the decision to promote, later or lock.
 * The order of the checks matters: a lock is honoured even for a promoted tag, a repeat is
 * recognised before the tag's standing is judged, and only then is it promoted. The same card may
 * therefore be applied more than once.
 */
import type { ApprovalDecision, ApprovalItem } from "@plenvaro/contracts";
import { isAutonomyPromotionPayload } from "@plenvaro/contracts/cards";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { AutonomyTagLedger } from "../ledger/ledger.ts";
import type { TagPolicy } from "../ledger/records.ts";
import { hasHardCeiling, TAXONOMY } from "../tags/taxonomy.ts";

/** "overtaken": the person said yes, but the tag has lost its standing since they were asked. */
export interface AnswerEffect {
  effect: "promoted" | "deferred" | "locked" | "overtaken";
  policy: TagPolicy;
}

/** Carries out what became of a promotion card. Nothing where that changes nothing, as when it is heard again. */
export function applyPromotionAnswer(ledger: AutonomyTagLedger, card: ApprovalItem): AnswerEffect | undefined {
  const { workspace_id, role_id, payload, decision } = card;
  if (role_id === undefined || !isAutonomyPromotionPayload(payload)) return undefined;
  const tag = { workspace_id, role_id, tag_key: payload.tag_key, at: decision?.at ?? card.updated_at };
  const hard_ceiling = hasHardCeiling(tag.tag_key, TAXONOMY.nodesForRole(role_id));
  // Comes before the answer is read, so a ceiling in the taxonomy takes effect even while the card
  // is still open.
  const policy = ledger.ensurePolicy({ ...tag, hard_ceiling, now: tag.at });
  const answer = answerOf(card);
  if (answer === undefined) return undefined;
  if (decision && answer === "lock") {
    return policy.state === "locked"
      ? undefined
      : { effect: "locked", policy: ledger.lockTag({ ...tag, by: decision.by }) };
  }
  // A late "later" or a repeated yes doesn't disturb a promotion that is in force; of the answers,
  // only a lock does.
  if (policy.state === "promoted_auto") return undefined;
  if (!decision || answer === "later") return { effect: "deferred", policy: ledger.deferTag(tag) };
  // Catches a yes heard again after the tag was demoted. Without this, it would be reported as
  // overtaken although it had been carried out.
  const wasApplied = policy.promotion_card_id === card.id && policy.promoted_at === tag.at;
  if (wasApplied) return undefined;
  if (isOvertaken(ledger, policy, card)) return { effect: "overtaken", policy };
  const promotion = { ...tag, ...termsOf(payload, decision), promoted_by: decision.by, promotion_card_id: card.id };
  return { effect: "promoted", policy: ledger.promoteTag(promotion) };
}

/** Only an approval promotes, and only when it picks no other option. */
function answerOf({ state, decision }: ApprovalItem): "promote" | "later" | "lock" | undefined {
  // An expired card counts as "later" and so starts a cool-down; other cards without a decision
  // change nothing.
  if (!decision) return state === "expired" ? "later" : undefined;
  const { action, selected_option_id: option = "promote" } = decision;
  if (option === "lock") return "lock";
  return option === "promote" && (action === "approve" || action === "approve_edited") ? "promote" : "later";
}

function isOvertaken(ledger: AutonomyTagLedger, policy: TagPolicy, { created_at }: ApprovalItem): boolean {
  const { workspace_id, role_id, tag_key, demoted_at = "", locked_at = "" } = policy;
  // A demotion or lock at the very moment the card was made counts as later than the card.
  if (policy.hard_ceiling || policy.state === "locked" || demoted_at >= created_at || locked_at >= created_at)
    return true;
  return ledger.getTagStats(workspace_id, role_id, tag_key).stats.external_negatives > 0;
}

/** Those that the card showed. An edit can only tighten them. */
function termsOf(payload: unknown, { edited_payload }: ApprovalDecision) {
  const figures = (name: string): number[] =>
    [payload, edited_payload]
      .map((terms) => isRecord(terms) && terms[name])
      .filter((value) => typeof value === "number");
  // The stricter figure wins: a card with 0.85 and 20, edited to 0.9 and 50, gives 0.9 and 20.
  return { min_confidence: Math.max(...figures("min_confidence")), daily_cap: Math.min(...figures("daily_cap")) };
}
