/*
 * Joins the operations on a brand's people into one object. The parts share one context, with the
 * same store and slots, and work through it rather than through each other, except that the member
 * operations also get the departure ones. Decided cards come in through `onDecided`, which passes
 * them to the policy proposals and to the memory handover.
 */
import type { InvitationsPort, MembersPort, OffboardingPort, PolicyPort } from "@plenvaro/api";
import type { EventEnvelope } from "@plenvaro/contracts";
import type { Brand } from "../../assembly/brand.ts";
import { work } from "../../work/feature.ts";
import { organizations } from "../feature.ts";
import { decidedCardOf } from "../org-cards.ts";
import { departureOperations, type DepartureOperations } from "./departure.ts";
import { invitationOperations } from "./invitations.ts";
import { memberOperations } from "./members.ts";
import { createMemoryHandover } from "./offboarding/memory-handover.ts";
import { createOffboard } from "./offboarding/offboard.ts";
import type { PeopleContext } from "./people-context.ts";
import type { PeopleSlots } from "./people-slots.ts";
import { PEOPLE_FILE } from "./people-store.ts";
import { createPolicyProposals } from "./policy-proposals.ts";

/** What `brand.use(people)` gives. Apart from `offboard` it asks for no right: whoever acts for a person checks theirs. */
export interface People extends MembersPort, InvitationsPort, PolicyPort, OffboardingPort, DepartureOperations {
  onDecided(event: EventEnvelope): Promise<void>;
}

export async function createPeople(brand: Brand, slots: PeopleSlots): Promise<People> {
  const context: PeopleContext = {
    brand,
    org: await brand.use(organizations),
    work: (await brand.use(work)).work,
    store: brand.openStore(PEOPLE_FILE),
    slots,
  };
  const departure = departureOperations(context);
  const proposals = createPolicyProposals(context);
  const memory = createMemoryHandover(context);
  // The parts are spread into one object, so a method in a later part would silently replace one
  // of the same name in an earlier part.
  return {
    ...departure,
    ...memberOperations(context, departure),
    ...invitationOperations(context),
    ...proposals.port,
    ...createOffboard(context, memory),
    async onDecided(event) {
      const card = decidedCardOf(brand, event);
      if (!card) return;
      // Each handler looks the card up in its own table and ignores one it doesn't know, so both
      // can be given the same card.
      proposals.onDecided(card);
      await memory.onDecided(card);
    },
  };
}
