import {
  companyFactRoutes,
  companyMemberRoutes,
  companyModeRoutes,
  grossMarginRoutes,
  peerOfferRoutes,
  type Route,
} from "@plenvaro/api";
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
    shared.wrapBus((bus) =>
      refusingBlockedLeave(bus, async ({ workspace_id }, leaving) =>
        (await server.brands.forWorkspace(workspace_id).use(company)).members.assertMayGo(leaving),
      ),
    );
    return {};
  },
  async install(brand): Promise<Company> {
    const { createCompany } = await import("./company.ts");
    return createCompany(brand, brand.server.shared(company));
  },
  routes: (companyOf, server): Route[] => [
    ...companyModeRoutes(async (actor) => (await companyOf(actor)).mode),
    ...companyMemberRoutes(async (actor) => (await companyOf(actor)).members),
    ...peerOfferRoutes(async (actor) => (await companyOf(actor)).offers),
    ...companyFactRoutes(companyOf),
    ...(server.shared(company).factCards ? grossMarginRoutes(async (actor) => (await companyOf(actor)).margins) : []),
  ],
  listeners: { "approval.decided": (module, event) => module.onDecided(event) },
});
