/*
 * Ties the coming and going of people into the server: a store file for each brand, the operations
 * on it, the routes that call them and the events they react to. The modules behind install and
 * the routes are loaded only when those functions run.
 */
import type { Route } from "@plenvaro/api";
import { defineFeature, type Feature } from "../../assembly/feature.ts";
import type { PeopleSlots } from "./people-slots.ts";
import { PEOPLE_FILE, PEOPLE_MIGRATIONS } from "./people-store.ts";
import type { People } from "./people.ts";

/** People coming to a brand and going: invitations, members, offboarding, and proposals to change its policy. */
export const people: Feature<People, PeopleSlots> = defineFeature({
  name: "people",
  files: { [PEOPLE_FILE]: { of: "brand", migrations: PEOPLE_MIGRATIONS } },
  // The slots start empty, so whoever uses one must cope with its absence, as the removal of
  // personal connections does by counting none.
  start: (): PeopleSlots => ({}),
  async install(brand): Promise<People> {
    const { createPeople } = await import("./people.ts");
    return createPeople(brand, brand.server.shared(people));
  },
  paths: [
    "/v1/org/members",
    "/v1/org/leave",
    "/v1/org/owner-transfer",
    "/v1/org/invitations",
    "/v1/invitations",
    "/v1/org/policy",
    "/v1/org/archived-skills",
  ],
  async routes(peopleOf, server): Promise<Route[]> {
    const { memberRoutes } = await import("@plenvaro/api/routes/people/members");
    const { invitationRoutes, redeemInvitationRoute } = await import("@plenvaro/api/routes/people/invitations");
    const { policyRoutes } = await import("@plenvaro/api/routes/people/policy");
    const { offboardingRoutes, archivedSkillRoutes } = await import("@plenvaro/api/routes/people/offboarding");
    // The list is put together once per call of `routes`, so `skills` must be filled in by then,
    // or the routes for archived skills are left out. Redeeming finds its brand by workspace id
    // and not through `peopleOf`.
    return [
      ...memberRoutes(peopleOf),
      ...invitationRoutes(peopleOf),
      redeemInvitationRoute((workspace_id) => server.brands.forWorkspace(workspace_id).use(people)),
      ...policyRoutes(peopleOf),
      ...offboardingRoutes(peopleOf),
      ...(server.shared(people).skills ? archivedSkillRoutes(peopleOf) : []),
    ];
  },
  listeners: {
    "approval.decided": (module, event) => module.onDecided(event),
    // The removal moves the cards itself. This is for a crash between the two.
    "membership.removed": (module, { subject }) => subject && module.rerouteLeaverCards(subject.id),
  },
});
