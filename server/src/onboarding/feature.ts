/*
 * Ties the setup wizard and the profile form into the server. At the start it settles the profiles
 * of the existing brands and begins to follow company changes. The heavier modules are imported
 * only when a brand is installed or the routes are built.
 */
import type { Route } from "@plenvaro/api";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { organizations } from "../organizations/feature.ts";
import type { Onboarding } from "./onboarding.ts";
import { profile } from "./profile/feature.ts";
import { refreshCompanyCopies } from "./profile/profile-context.ts";
import { settleProfiles } from "./settlements.ts";
import type { ConnectionsSlot } from "./wizard/providers.ts";

const MARKETS_NOTICE_FILE = "markets-notice.json";

/** The wizard in which an owner sets a brand up, and the form of the brand's profile. */
export const onboarding: Feature<Onboarding, ConnectionsSlot> = defineFeature({
  name: "onboarding",
  files: { [MARKETS_NOTICE_FILE]: { of: "brand" } },
  start(server): ConnectionsSlot {
    const context = { server, store: server.shared(profile).store, workspace_id: server.startup.workspace_id };
    settleProfiles(context, server.brands.ids());
    // Brand profiles hold copies of company data, so a change in the organization has to be
    // carried over to them.
    server.shared(organizations).onCompanyChanged(({ org_id }) => refreshCompanyCopies(context, org_id));
    // The slot starts empty. `install` passes on what `server.shared(onboarding)` gives, so the
    // wizard works with this object and not one of its own.
    return {};
  },
  async install(brand): Promise<Onboarding> {
    const { createOnboarding } = await import("./onboarding.ts");
    return createOnboarding(brand, brand.server.shared(onboarding), MARKETS_NOTICE_FILE);
  },
  paths: ["/v1/onboarding"],
  async routes(moduleOf): Promise<Route[]> {
    const { onboardingRoutes } = await import("@plenvaro/api/routes/onboarding/onboarding");
    return onboardingRoutes(moduleOf);
  },
});
