import { holdsOwnerRole } from "@plenvaro/api";
import {
  isApprovedApproval,
  isOpenApproval,
  MANDATE_DECIDER,
  type ApprovalDecision,
  type ApprovalInput,
  type ApprovalItem,
  type EventEnvelope,
  type Recipient,
} from "@plenvaro/contracts";
import { OWNER_ROLE_ID } from "@plenvaro/roles";
import type { Brand } from "../assembly/brand.ts";
import type { OrgChart } from "./chart/org-chart.ts";

type Addressing = Pick<ApprovalInput, "routing" | "priority" | "evidence">;

/** A card that a person has approved or rejected. */
export type DecidedCard = ApprovalItem & { decision: ApprovalDecision };

/** Nothing for a card that was only put off, that the mandate decided, or whose decision has been taken back. */
export function decidedCardOf(brand: Brand, { subject }: EventEnvelope): DecidedCard | undefined {
  const card = subject && brand.cards.get(subject.id);
  if (!card?.decision || card.decision.by === MANDATE_DECIDER) return undefined;
  return isApprovedApproval(card) || card.state === "rejected" ? { ...card, decision: card.decision } : undefined;
}

/** Whether the decision is still to be carried out. A rejection can be taken back, and the card then approved. */
export function isNewOutcome({ state }: DecidedCard, status: string): boolean {
  return status === "pending" || (status === "rejected" && state !== "rejected");
}

/** A recipient keeps a card when they lose the right for which they got it. */
export function isOwnersDecision(brand: Brand, { decision }: DecidedCard): boolean {
  return holdsOwnerRole(brand.server, { person_id: decision.by, workspace_id: brand.id });
}

/** A card about the brand itself, and not about one duty's work. */
export function ownersCard(recipients: Recipient[]): Addressing & Pick<ApprovalInput, "role_id"> {
  return { role_id: OWNER_ROLE_ID, ...addressedTo(recipients) };
}

/**
 * The recipients of a card that gives somebody a right, spends the company's credits or sets a policy. Also among peers
 * only an owner may decide that.
 */
export function everyOwner(chart: Pick<OrgChart, "owners">): Recipient[] {
  const people = new Set(chart.owners().map(({ person_id }) => person_id));
  return [...people].map((person) => ({ person, via: "role_holder" }));
}

/** A card from one person to another. */
export function personalCard(from: string, to: string): Addressing & Pick<ApprovalInput, "proposer"> {
  return { proposer: { kind: "person", id: from }, ...addressedTo([{ person: to, via: "explicit" }]) };
}

/** Withdraws a card whose question has been settled some other way, if it is still waiting. */
export async function retireCard(brand: Brand, card_id: string | undefined, by: string): Promise<void> {
  const card = card_id === undefined ? undefined : brand.cards.get(card_id);
  if (!card || !isOpenApproval(card)) return;
  // Deciding a card that is left standing changes nothing.
  await brand.cards.withdraw(card.id, by).catch((error: unknown) => brand.server.report("withdrawing a card", error));
}

/** Nobody stands above these recipients, so the card never escalates. */
function addressedTo(recipients: Recipient[]): Addressing {
  return {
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
