import {
  archivedSkillRoutes,
  invitationRoutes,
  memberRoutes,
  offboardingRoutes,
  policyRoutes,
  redeemInvitationRoute,
  type Route,
} from "@plenvaro/api";
import { defineFeature, type Feature } from "../../assembly/feature.ts";
import type { PeopleSlots } from "./people-slots.ts";
import { PEOPLE_FILE, PEOPLE_MIGRATIONS } from "./people-store.ts";
import type { People } from "./people.ts";

/** People coming to a brand and going: invitations, members, offboarding, and proposals to change its policy. */
export const people: Feature<People, PeopleSlots> = defineFeature({
  name: "people",
  files: { [PEOPLE_FILE]: { of: "brand", migrations: PEOPLE_MIGRATIONS } },
  start: (): PeopleSlots => ({}),
  async install(brand): Promise<People> {
    const { createPeople } = await import("./people.ts");
    return createPeople(brand, brand.server.shared(people));
  },
  routes: (peopleOf, server): Route[] => [
    ...memberRoutes(peopleOf),
    ...invitationRoutes(peopleOf),
    redeemInvitationRoute((workspace_id) => server.brands.forWorkspace(workspace_id).use(people)),
    ...policyRoutes(peopleOf),
    ...offboardingRoutes(peopleOf),
    ...(server.shared(people).skills ? archivedSkillRoutes(peopleOf) : []),
  ],
  listeners: {
    "approval.decided": (module, event) => module.onDecided(event),
    // The removal moves the cards itself. This is for a crash between the two.
    "membership.removed": (module, { subject }) => subject && module.rerouteLeaverCards(subject.id),
  },
});
