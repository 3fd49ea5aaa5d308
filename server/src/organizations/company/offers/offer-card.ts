/*
 * Defines a peer offer as an approval card: how it is built, recognised, worded and logged, and
 * who may make one. The offer itself travels as the card's payload, which is read back when the
 * card is decided or listed. The same permission rule serves both when a position is offered and
 * when it is accepted, so a right lost in between stops the handover.
 */
import { holdsOwnerRole, type PeerOfferView } from "@plenvaro/api";
import { isApprovedApproval, isOpenApproval, type ApprovalInput, type ApprovalItem } from "@plenvaro/contracts";
import { isDutyOf, OWNER_ROLE_ID } from "@plenvaro/roles";
import type { Brand } from "../../../assembly/brand.ts";
import type { OrgChart } from "../../chart/org-chart.ts";
import type { Position } from "../../chart/position.ts";
import { personalCard } from "../../org-cards.ts";

export const PEER_OFFER_CARD = "peer_offer";

/** `id` is the company's for the initiator's role. */
export type Offer = { id: string; to: string } & ({ object: "initiator" } | { object: "position"; name: string });

export type OfferCard = Omit<ApprovalItem, "payload"> & { payload: Offer };

/**
 * Only the kind is tested, not the payload. The narrowed type therefore holds as long as cards of
 * this kind are built by `offerCard`.
 */
export function isOfferCard(card: ApprovalItem | undefined): card is OfferCard {
  return card?.kind === PEER_OFFER_CARD;
}

/** Its holders and the owners. A position with the owner's role, or a copy of it, is only an owner's to give. */
export function mayOffer(brand: Brand, chart: OrgChart, person_id: string, position: Position): boolean {
  if (holdsOwnerRole(brand.server, { person_id, workspace_id: brand.id })) return true;
  // Owners have already passed above, so this also stops somebody who holds such a position
  // without being an owner.
  if (position.roles.some(({ role }) => isDutyOf(role, { role: OWNER_ROLE_ID }))) return false;
  return chart.holdersOf(position).some((holder) => holder.person_id === person_id);
}

/**
 * An offer of position x from p1 to p2 has the dedupe key "peer_offer:p1:position:x:p2". Another
 * recipient gives another key, so one position may be offered to several people at once.
 */
export function offerCard(offer: Offer, from: { id: string; name: string }): Omit<ApprovalInput, "workspace_id"> {
  const { object, id, to } = offer;
  return {
    ...personalCard(from.id, to),
    ...wordingOf(offer, from.name),
    kind: PEER_OFFER_CARD,
    // Two requests that pass the checks together still make one card.
    dedupe_key: [PEER_OFFER_CARD, from.id, object, id, to].join(":"),
    subject: { object: { type: object, id } },
    payload: offer,
  };
}

function wordingOf(offer: Offer, from: string): Pick<ApprovalInput, "title" | "summary"> {
  if (offer.object === "position") {
    return {
      title: `${from}想请你做「${offer.name}」`,
      summary: "接了，这个岗位的活和卡也会到你这里；不接，什么都不变。",
    };
  }
  return { title: `${from}想把发起人交给你`, summary: "接了，你就是这一家和它所有品牌的发起人；不接，什么都不变。" };
}

/**
 * "returned" takes in the endings that nobody chose, such as an expired card. The order matters
 * only in that open and approved cards are settled before the raw state is read.
 */
export function stateOf(card: ApprovalItem): PeerOfferView["state"] {
  if (isOpenApproval(card)) return "offered";
  if (isApprovedApproval(card)) return "accepted";
  if (card.state === "rejected") return "declined";
  return card.state === "withdrawn" ? "withdrawn" : "returned";
}

/**
 * The subject id and the payload's `to` are what the decision handler compares to find out whether
 * a decision is already logged, so they have to keep their place and meaning.
 */
export function logOffer(brand: Brand, type: string, by: string, { proposer, payload }: OfferCard): void {
  const { object, id, to } = payload;
  brand.events.append({
    type,
    actor: { kind: "person", id: by },
    subject: { type: object, id },
    payload: { object, from: proposer.id, to },
  });
}
