import { isOpenApproval, MANDATE_DECIDER, type ApprovalItem } from "@plenvaro/contracts";
import type { TagDecision } from "../ledger/records.ts";
import type { CardOutcome } from "../ledger/tag-decisions.ts";
import { extractAutonomyText } from "../tags/card-text.ts";
import { demoteTagWithAudit, type DemotionDeps } from "./demotion.ts";

/** Brings a tagged card's row in line with the card as it is now, so events may come twice or out of order. */
export function followTaggedCard(deps: DemotionDeps, card: ApprovalItem, now: string): void {
  if (card.decision?.by === MANDATE_DECIDER) return;
  if (isOpenApproval(card)) return deps.ledger.clearCardOutcome(card.id);
  const outcome = outcomeOf(card);
  const row = deps.ledger.recordCardOutcome(outcome);
  if (row?.human_outcome !== "rejected" && row?.human_outcome !== "edited_major") return;
  tripBreaker(deps, row, { reason: `${row.human_outcome}:${card.id}`, happened_at: outcome.decided_at, now });
}

/** Demotes the card's tag if it is promoted. What happened before the promotion was known to whoever promoted it. */
export function tripBreaker(
  deps: DemotionDeps,
  { workspace_id, role_id, tag_key }: TagDecision,
  { reason, happened_at, now }: { reason: string; happened_at: string; now: string },
): void {
  const { state, promoted_at = "" } = deps.ledger.getPolicy(workspace_id, role_id, tag_key) ?? {};
  if (state !== "promoted_auto" || happened_at < promoted_at) return;
  demoteTagWithAudit(deps, { workspace_id, role_id, tag_key, reason, at: now });
}

function outcomeOf({ id: card_id, state, payload, decision, updated_at }: ApprovalItem): CardOutcome {
  if (!decision) return { card_id, action: state, decided_at: updated_at };
  const [before_text, after_text] = [extractAutonomyText(payload), extractAutonomyText(decision.edited_payload)];
  // An edit that left the words alone changed a figure or a recipient. It has no measure, and counts as a whole one.
  const texts = before_text === after_text ? {} : { before_text, after_text };
  return { card_id, action: decision.action, decided_at: decision.at, ...texts };
}
