import { isOpenApproval, MANDATE_DECIDER, type ApprovalItem } from "@plenvaro/contracts";
import { membersOf } from "@plenvaro/contracts/cards";
import { firstRefusedDraftOf, wasApprovedUnseen } from "../../cards/index.ts";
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

function outcomeOf(card: ApprovalItem): CardOutcome {
  const { id: card_id, state, payload, decision, updated_at } = card;
  if (!decision) return { card_id, action: state, decided_at: updated_at };
  const { action, at: decided_at, edited_payload } = decision;
  if (wasApprovedUnseen(card)) return { card_id, action: "unseen", decided_at };
  const [shown, approved] = [extractAutonomyText(payload), extractAutonomyText(edited_payload ?? payload)];
  // An edit that left the words alone changed a figure or a recipient. It has no measure, and counts as a whole one.
  if (action === "approve_edited" && shown === approved) return { card_id, action, decided_at };
  // Having a draft written again is editing it: the first one is what would have left without a person.
  const body = firstRefusedDraftOf(card);
  const before_text = body ? extractAutonomyText({ ...membersOf(payload), body }) : shown;
  const counted = body && action === "approve" ? "approve_edited" : action;
  return { card_id, action: counted, decided_at, before_text, after_text: approved };
}
