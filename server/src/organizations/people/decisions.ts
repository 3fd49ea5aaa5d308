import {
  isApprovedApproval,
  MANDATE_DECIDER,
  type ApprovalDecision,
  type ApprovalInput,
  type ApprovalItem,
  type EventEnvelope,
  type Recipient,
} from "@plenvaro/contracts";
import { OWNER_ROLE_ID } from "@plenvaro/roles";
import type { Brand } from "../../assembly/brand.ts";

/** A card that a person has approved or rejected. */
export type DecidedCard = ApprovalItem & { decision: ApprovalDecision };

/** Nothing for a card that was only put off, that the mandate decided, or whose decision has been taken back. */
export function decidedCardOf(brand: Brand, { subject }: EventEnvelope): DecidedCard | undefined {
  const card = subject && brand.cards.get(subject.id);
  if (!card?.decision || card.decision.by === MANDATE_DECIDER) return undefined;
  return isApprovedApproval(card) || card.state === "rejected" ? { ...card, decision: card.decision } : undefined;
}

/** What the cards about a brand's people have in common. Without recipients, the card is for the brand's owner. */
export function ownersCard(
  recipients: Recipient[] = [],
): Pick<ApprovalInput, "role_id" | "routing" | "priority" | "evidence"> {
  return {
    role_id: OWNER_ROLE_ID,
    priority: "queue",
    evidence: { source_events: [], provenance: { seen: [] } },
    routing: {
      recipients,
      rule: recipients[0]?.via ?? "owner",
      escalation: { after_hours: 24, business_hours: true, chain: [], escalated_at: [] },
      separation_of_duties: false,
    },
  };
}
