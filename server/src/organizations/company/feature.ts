/*
 * Plugs the company module into the server: its start hooks, its per-brand instance, its routes
 * and its event listener. Starting changes the card feature that all brands share, by setting the
 * card router and wrapping the approval bus. The module and the route definitions are imported
 * only when they are asked for. Each route handler first resolves the actor's own company module
 * and then passes on the part of it that the route needs.
 */
import type { Route } from "@plenvaro/api";
import { defineFeature, type Feature } from "../../assembly/feature.ts";
import { cards } from "../../cards/feature.ts";
import type { Company, CompanySlots } from "./company.ts";
import { refusingBlockedLeave } from "./mode/company-notice.ts";
import { createCardRouter } from "./routing/card-router.ts";

/**
 * How colleagues work together: as peers, who offer each other positions and share the cards that nobody owns, or as a
 * company with supervisors and administrators. Also the facts about the company that its owner fills in.
 */
export const company: Feature<Company, CompanySlots> = defineFeature({
  name: "company",
  start(server): CompanySlots {
    const shared = server.shared(cards);
    shared.routeBy(createCardRouter(server));
    // The company module is looked up inside the callback, by the card's own workspace, so it is
    // only loaded when somebody decides to leave, and the check runs against the brand that holds
    // the notice.
    shared.wrapBus((bus) =>
      refusingBlockedLeave(bus, async ({ workspace_id }, leaving) =>
        (await server.brands.forWorkspace(workspace_id).use(company)).members.assertMayGo(leaving),
      ),
    );
    // The slots start empty. `factCards` has to be filled in from elsewhere before `routes` runs,
    // because the gross margin routes are added only if it is set by then.
    return {};
  },
  async install(brand): Promise<Company> {
    const { createCompany } = await import("./company.ts");
    return createCompany(brand, brand.server.shared(company));
  },
  paths: [
    "/v1/organizations/:id/mode",
    "post /v1/organizations/:id/members",
    "/v1/organizations/:id/members/:person_id",
    "/v1/peer-offers",
    "/v1/org/company-facts",
    "/v1/org/gross-margins",
  ],
  async routes(companyOf, server): Promise<Route[]> {
    const { companyModeRoutes } = await import("@plenvaro/api/routes/company/company-mode");
    const { companyMemberRoutes } = await import("@plenvaro/api/routes/company/company-members");
    const { peerOfferRoutes } = await import("@plenvaro/api/routes/company/peer-offers");
    const { companyFactRoutes } = await import("@plenvaro/api/routes/company/company-facts");
    const { grossMarginRoutes } = await import("@plenvaro/api/routes/company/gross-margins");
    return [
      ...companyModeRoutes(async (actor) => (await companyOf(actor)).mode),
      ...companyMemberRoutes(async (actor) => (await companyOf(actor)).members),
      ...peerOfferRoutes(async (actor) => (await companyOf(actor)).offers),
      ...companyFactRoutes(companyOf),
      ...(server.shared(company).factCards ? grossMarginRoutes(async (actor) => (await companyOf(actor)).margins) : []),
    ];
  },
  listeners: { "approval.decided": (module, event) => module.onDecided(event) },
});
