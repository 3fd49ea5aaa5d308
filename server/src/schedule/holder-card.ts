import { isOpenApproval, type ApprovalInput } from "@plenvaro/contracts";
import type { Brand } from "../assembly/brand.ts";

/** A card for the holder of a position, which only a person can decide. */
export function addressedToHolder(
  person: string,
): Pick<ApprovalInput, "routing" | "priority" | "evidence" | "automation"> {
  return {
    priority: "queue",
    evidence: { source_events: [], provenance: { seen: [] } },
    automation: { level_at_creation: "L1" },
    routing: {
      recipients: [{ person, via: "role_holder" }],
      rule: "role_holder",
      escalation: { after_hours: 24, business_hours: true, chain: ["owner"], escalated_at: [] },
      separation_of_duties: false,
    },
  };
}

/**
 * For a card whose answer nothing waits for any more. One that is left standing changes nothing when it is decided, and
 * one that was deferred can't be withdrawn.
 */
export async function withdrawUnanswered(brand: Brand, card_id: string | undefined, by: string): Promise<void> {
  const card = card_id === undefined ? undefined : brand.cards.get(card_id);
  if (!card || !isOpenApproval(card)) return;
  await brand.cards.withdraw(card.id, by).catch((error: unknown) => brand.server.report("withdrawing a card", error));
}
