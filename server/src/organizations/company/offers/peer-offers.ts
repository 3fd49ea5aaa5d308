/*
 * Lets peers offer each other a position or the initiator's role, and list or withdraw what they
 * have offered. Making an offer runs in order: sweep the actor's stale offers, check the mode and
 * the recipient, check the actor's right, look for an offer still waiting, then propose the card.
 * The sweep has to come first, or an offer that has run out would still block a new one. Nothing
 * is granted here: an offer only becomes a card, and its effect depends on the other person's
 * answer.
 */
import { ApiError, type PeerOffersPort, type PeerOfferView } from "@plenvaro/api";
import { isOpenApproval, OPEN_APPROVAL_STATES, type Actor, type ApprovalState } from "@plenvaro/contracts";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { OWNER_POSITION_ID } from "@plenvaro/roles";
import { DEFAULT_HANDOFF_DAYS } from "@plenvaro/work";
import type { Brand } from "../../../assembly/brand.ts";
import type { OrgChart } from "../../chart/org-chart.ts";
import type { Position } from "../../chart/position.ts";
import { modeOfBrand } from "../../directory/modes.ts";
import { organizationOfBrand } from "../../directory/standing.ts";
import {
  isOfferCard,
  logOffer,
  mayOffer,
  offerCard,
  PEER_OFFER_CARD,
  stateOf,
  type Offer,
  type OfferCard,
} from "./offer-card.ts";

/** For so long the offerer still sees an offer that came to nothing. */
export const ENDED_VISIBLE_DAYS = 7;

/**
 * Approved and withdrawn cards are left out, so the offerer's list has open offers and those that
 * came to nothing.
 */
const LISTED_STATES: readonly ApprovalState[] = [...OPEN_APPROVAL_STATES, "rejected", "deferred", "expired"];

/** Peers give each other no orders: one offers, and the other accepts or declines on a card. */
export function createPeerOffers(brand: Brand, chart: OrgChart): PeerOffersPort {
  const { cards, clock, server } = brand;
  const { identity } = server;
  const nowMs = () => Date.parse(clock.now());
  const isMember = (person_id: string) => identity.activeMembership(brand.id, person_id) !== undefined;
  const holds = (person_id: string, position: Position) =>
    chart.holdersOf(position).some((holder) => holder.person_id === person_id);

  function offersBy({ person_id }: Actor, state: readonly ApprovalState[]): OfferCard[] {
    const offers = cards.list({ kind: PEER_OFFER_CARD, state }).filter(isOfferCard);
    return offers.filter(({ proposer }) => proposer.id === person_id);
  }

  /** Closes the actor's offers that can no longer be accepted. */
  async function sweep(actor: Actor): Promise<void> {
    // Departure is tested before the date, so an offer that is both overdue and addressed to
    // somebody who has left ends with the first reason. An offer whose time is exactly now counts
    // as overdue.
    for (const { id, expires_at, payload } of offersBy(actor, OPEN_APPROVAL_STATES)) {
      if (!isMember(payload.to)) await cards.expireNow(id, "对方已经离开");
      else if (expires_at && Date.parse(expires_at) <= nowMs()) await cards.expireNow(id, "过期没接");
    }
  }

  function guard({ person_id }: Actor, to: string): void {
    if (modeOfBrand(identity, brand.id) !== "peers") {
      throw new ApiError("conflict", "只有同事之间一起用的时候才这样交；公司模式里由负责人来分");
    }
    // Offering to oneself is refused before membership is looked up, so the person gets the more
    // fitting message.
    if (to === person_id) throw new ApiError("invalid_input", "不能交给自己");
    if (!isMember(to)) throw new ApiError("not_found", `工作区里没有这个人：${to}`);
  }

  async function issue({ person_id: id }: Actor, offer: Offer): Promise<PeerOfferView> {
    const expires_at = new Date(nowMs() + DEFAULT_HANDOFF_DAYS * DAY_MS).toISOString();
    const proposed = await cards.propose({ ...offerCard(offer, { id, name: chart.personName(id) }), expires_at });
    const card = { ...proposed, payload: offer };
    // Only a card at its first revision is logged, so a proposal that comes back as a later
    // revision of a card adds no second "offered" event.
    if (card.revision === 1) logOffer(brand, "handoff.offered", id, card);
    return viewOf(card);
  }

  function viewOf(card: OfferCard): PeerOfferView {
    // In the view, `id` comes from the payload and is that of the company or position, while the
    // card's own id is `card_id`. The expiry is shown only while the offer is open, and a reason
    // only when it was declined.
    const { id: card_id, payload, created_at: at, expires_at, decision } = card;
    const state = stateOf(card);
    return {
      ...payload,
      card_id,
      to_name: chart.personName(payload.to),
      state,
      at,
      ...(state === "offered" && expires_at && { expires_at }),
      ...(state === "declined" && decision?.reason && { reason: decision.reason }),
    };
  }

  return {
    async offerInitiator(actor, { person_id: to }) {
      await sweep(actor);
      guard(actor, to);
      const company = organizationOfBrand(identity, brand.id);
      if (!company) throw new ApiError("not_found", "这个品牌还没挂在哪一家下面");
      if (company.owner_id !== actor.person_id) throw new ApiError("forbidden", "只有发起人能把发起人交出去");
      // The actor can have one open offer of the initiator's role at a time, whoever it went to,
      // since it can pass to only one person.
      const waiting = offersBy(actor, OPEN_APPROVAL_STATES).find(({ payload }) => payload.object === "initiator");
      if (waiting) throw new ApiError("conflict", `已经在等${chart.personName(waiting.payload.to)}接了`);
      return issue(actor, { object: "initiator", id: company.id, to });
    },

    async offerPosition(actor, position_id, { person_id: to }) {
      await sweep(actor);
      guard(actor, to);
      // The owner's position has its own way, `offerInitiator`, because handing that over also
      // moves the company and the owner role in all its brands.
      if (position_id === OWNER_POSITION_ID) {
        throw new ApiError("invalid_input", "负责人不是岗位，要交请用「把发起人交给…」");
      }
      const position = chart.requirePosition(position_id);
      if (!mayOffer(brand, chart, actor.person_id, position))
        throw new ApiError("forbidden", "只有在做这个岗位的人或者负责人能把它交给别人");
      if (holds(to, position)) throw new ApiError("conflict", "他已经在做这个岗位了");
      // The stored id is resolved through the chart before it is compared, so an offer counts as
      // the same whenever both ids lead to one position. The same position offered to somebody
      // else doesn't count.
      const isSame = ({ payload }: OfferCard) =>
        payload.object === "position" && payload.to === to && chart.positionFor(payload.id)?.id === position.id;
      if (offersBy(actor, OPEN_APPROVAL_STATES).some(isSame)) throw new ApiError("conflict", "已经在等他接了");
      return issue(actor, { object: "position", id: position.id, name: position.name.zh, to });
    },

    async list(actor) {
      await sweep(actor);
      // With 7 days, an offer declined on the 1st at noon is listed until the 8th at noon. Open
      // offers are shown whatever their age.
      const since = nowMs() - ENDED_VISIBLE_DAYS * DAY_MS;
      const shown = offersBy(actor, LISTED_STATES).filter(
        (card) => isOpenApproval(card) || Date.parse(card.updated_at) >= since,
      );
      return { offers: shown.map(viewOf).toSorted((a, b) => Date.parse(b.at) - Date.parse(a.at)) };
    },

    async withdraw({ person_id }, card_id) {
      const card = cards.get(card_id);
      // An unknown card id and a card of another kind get the same answer, so this can't be used
      // to withdraw other approvals.
      if (!isOfferCard(card)) throw new ApiError("not_found", "没有这一条");
      if (card.proposer.id !== person_id) throw new ApiError("forbidden", "只有发的人能撤回");
      // No sweep runs here, so an offer past its date can still be withdrawn as long as its card
      // is open.
      if (!isOpenApproval(card)) throw new ApiError("conflict", "对方已经定了");
      const withdrawn = await cards.withdraw(card_id, person_id);
      // Logged only once the card has been withdrawn, so a failed withdrawal leaves no event.
      logOffer(brand, "handoff.withdrawn", person_id, card);
      return viewOf({ ...withdrawn, payload: card.payload });
    },
  };
}
