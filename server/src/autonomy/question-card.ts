import type { ApprovalInput, ApprovalItem, Recipient } from "@plenvaro/contracts";
import { AUTONOMY_PROMOTION_CARD_KIND } from "@plenvaro/contracts/cards";

export const AUTONOMY_ACTOR = { kind: "system", id: "autonomy" } as const;

/** What every card has that asks a person to hand something over to an agent. No mandate can answer it. */
export function questionTo(recipient: Recipient) {
  return {
    kind: AUTONOMY_PROMOTION_CARD_KIND,
    proposer: AUTONOMY_ACTOR,
    priority: "queue",
    evidence: { source_events: [], provenance: { seen: [] } },
    automation: { level_at_creation: "L1" },
    routing: {
      recipients: [recipient],
      rule: recipient.via,
      escalation: { after_hours: 24, business_hours: true, chain: ["owner"], escalated_at: [] },
      separation_of_duties: false,
    },
  } satisfies Partial<ApprovalInput>;
}

/** A card of this kind that somebody else proposed grants nothing. */
export function isOwnQuestion({ kind, proposer }: ApprovalItem): boolean {
  const isOwn = proposer.kind === AUTONOMY_ACTOR.kind && proposer.id === AUTONOMY_ACTOR.id;
  return kind === AUTONOMY_PROMOTION_CARD_KIND && isOwn;
}
