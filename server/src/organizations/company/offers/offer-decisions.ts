/*
 * Carries out the answer to a peer offer and logs it. The handler first skips cards of other
 * kinds, undecided or withdrawn offers, and decisions logged before. A declined offer is only
 * logged, while an accepted one is checked again against the present state, because the mode, the
 * members or the proposer's rights may have changed since it was made. The event is written after
 * the grants, and an acceptance without effect leaves none.
 */
import { holdsOwnerRole } from "@plenvaro/api";
import { membersOf } from "@plenvaro/contracts/cards";
import { OWNER_ROLE_ID } from "@plenvaro/roles";
import type { Brand } from "../../../assembly/brand.ts";
import { organizations } from "../../feature.ts";
import { modeOfBrand } from "../../directory/modes.ts";
import type { Org } from "../../org.ts";
import type { DecidedCard } from "../../org-cards.ts";
import { organizationOfBrand } from "../../directory/standing.ts";
import { isOfferCard, logOffer, mayOffer, stateOf, type OfferCard } from "./offer-card.ts";

/** `event_id` is that of the event which told of the decision. */
export type OnOfferDecided = (card: DecidedCard, event_id: string) => Promise<void>;

/** An offer that no longer fits what it is about ends without effect. What was offered counts, whatever an edit says. */
export function createOfferDecisions(brand: Brand, org: Org): OnOfferDecided {
  const { identity, brands } = brand.server;

  /** The company changes hands last, so that hearing the decision again after a crash completes the grants. */
  async function passInitiator({ proposer, payload: { id, to } }: OfferCard): Promise<boolean> {
    // The modules of all brands are loaded before the checks. Nothing is awaited after this, so
    // what the checks find still holds when the roles and the company are handed over.
    const all = await Promise.all(identity.brandsOf(id).map((one) => brands.forWorkspace(one.id).use(organizations)));
    if (!identity.activeMembership(brand.id, to)) return false;
    const company = organizationOfBrand(identity, brand.id);
    // The proposer must still own this company. As ownership moves last, a run repeated after an
    // interruption among the grants still passes here.
    if (company?.id !== id || company.owner_id !== proposer.id) return false;
    for (const there of all) {
      const { workspace_id } = there;
      // Membership comes before the role, brand by brand. Both steps are skipped where they are
      // already done, so a repeated run adds only what is absent.
      if (!identity.activeMembership(workspace_id, to)) {
        identity.addMember({ workspace_id, person_id: to, role: "member", ranges: [] });
      }
      if (holdsOwnerRole(brand.server, { person_id: to, workspace_id })) continue;
      there.grant({ person_id: to, granted_by: proposer.id, roleIds: [OWNER_ROLE_ID] });
    }
    identity.transferOrganizationOwner(id, to, { from_role: "member" });
    return true;
  }

  function givePosition({ proposer, payload: { id, to } }: OfferCard): boolean {
    const position = org.positionFor(id);
    if (!position || !mayOffer(brand, org, proposer.id, position)) return false;
    // Somebody who already holds the position isn't granted it twice, but the answer is still
    // true, so the acceptance gets logged.
    if (!org.holdersOf(position).some(({ person_id }) => person_id === to)) {
      org.grantPosition({ person_id: to, position_id: position.id, granted_by: proposer.id });
    }
    return true;
  }

  async function accept(card: OfferCard, by: string): Promise<boolean> {
    // Only the person the offer was made to can accept it, and only while they are still a member
    // of this brand.
    const mayAccept = by === card.payload.to && identity.activeMembership(brand.id, by);
    if (!mayAccept || modeOfBrand(identity, brand.id) !== "peers") return false;
    return card.payload.object === "initiator" ? passInitiator(card) : givePosition(card);
  }

  // Reading starts at the decision's own event, so an earlier offer of the same position to the
  // same person doesn't make this one look already handled.
  function isLoggedSince(since: string, type: string, { payload: { id, to } }: OfferCard): boolean {
    const logged = brand.events.read({ types: [type], since });
    return logged.some(({ subject, payload }) => subject?.id === id && membersOf(payload).to === to);
  }

  return async (card, event_id) => {
    const { by } = card.decision;
    if (!isOfferCard(card)) return;
    const state = stateOf(card);
    if (state !== "accepted" && state !== "declined") return;
    const type = `handoff.${state}`;
    if (isLoggedSince(event_id, type, card)) return;
    if (state === "declined" || (await accept(card, by))) logOffer(brand, type, by, card);
  };
}
