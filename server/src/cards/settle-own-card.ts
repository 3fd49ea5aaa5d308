import type { ApprovalItem } from "@plenvaro/contracts";
import type { BrandCards } from "./brand-cards.ts";

/** Ends the reason of every approval that was given in a person's name. */
export const APPROVED_FOR_YOU = "已经替你批准。";
export const SELF_APPLIED_REASON = `你在对话里说了要这样做，${APPROVED_FOR_YOU}`;

/** The person asked for the action, and may never have seen the card. */
export function wasApprovedUnseen({ decision }: Pick<ApprovalItem, "decision">): boolean {
  return decision?.action === "approve" && decision.reason?.endsWith(APPROVED_FOR_YOU) === true;
}

/** Approves a card for the person who asked for the action in so many words. It gives any other card as it is. */
export async function settleOwnCard(
  bus: Pick<BrandCards, "decide">,
  item: ApprovalItem,
  by: string,
  reason = SELF_APPLIED_REASON,
  options: { confirm_outward?: boolean } = {},
): Promise<ApprovalItem> {
  const delivery = item.deliveries.find(({ to, status }) => to === by && status === "sent");
  if (item.state !== "pending" || !delivery) return item;
  return bus.decide(item.id, by, {
    action: "approve",
    decision_token: delivery.decision_token,
    via: "workstation",
    reason,
    ...(options.confirm_outward === true && { confirm_outward: true }),
  });
}
