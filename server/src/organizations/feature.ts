import type { Route } from "@plenvaro/api";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { createCharts, type Charts } from "./chart/charts.ts";
import { ORG_FILE, ORG_MIGRATIONS } from "./chart/org-store.ts";
import type { Org } from "./org.ts";
import { createOrganizations, type Organizations } from "./directory/organizations.ts";
import { tieToOwnersCompany } from "./directory/pick-company.ts";

/**
 * Companies and their brands, and in each brand the positions, who holds them and over which ranges.
 * `server.shared(organizations).chartOf(workspace_id)` reads without an install; `brand.use(organizations)` also writes.
 *
 * This feature is `directory/` (companies, their brands and modes, who belongs to which), `chart/` (what is read) and
 * `positions/`, `assignments/` and `ranges/` (what is changed). Each of the other directories is a feature on top of it:
 *
 * - `people/`: invitations to a brand, leaving and offboarding, proposals to change its policy
 * - `memberships/`: applying to another server, and being applied to
 * - `joins/`: folding a person's own workspace into a brand
 * - `company/`: company mode, offers among peers, the routing of cards, company-wide invitations, company facts
 * - `duplicates/` and `owner-tools/`
 *
 * They all address their cards and read the decisions through `org-cards.ts`.
 */
export const organizations: Feature<Org, Organizations & Charts> = defineFeature({
  name: "organizations",
  files: { [ORG_FILE]: { of: "shared", migrations: ORG_MIGRATIONS } },
  start(server) {
    const companies = createOrganizations(server);
    tieToOwnersCompany(server.identity, server.startup.workspace_id);
    companies.migrate({ workspace_id: server.startup.workspace_id });
    companies.settleModes();
    return { ...companies, ...createCharts(server) };
  },
  async install(brand): Promise<Org> {
    const { createOrg } = await import("./org.ts");
    return createOrg(brand, brand.server.shared(organizations));
  },
  paths: [
    "get /v1/organizations",
    "post /v1/organizations",
    "patch /v1/organizations/:id",
    "get /v1/organizations/:id/members",
    "/v1/organizations/:id/brands",
    "/v1/roles",
    "/v1/org/positions",
    "/v1/org/roles",
    "/v1/org/assignments",
    "/v1/org/range-groups",
    "/v1/org/product-lines",
    "/v1/org/range-options",
    "/v1/org/duplicates",
  ],
  async routes(orgOf, server): Promise<Route[]> {
    const { organizationRoutes } = await import("@plenvaro/api/routes/organizations");
    const { roleRoutes } = await import("@plenvaro/api/routes/roles");
    const { orgPositionRoutes } = await import("@plenvaro/api/routes/org/org-positions");
    const { orgAssignmentRoutes } = await import("@plenvaro/api/routes/org/org-assignments");
    const { orgRangeRoutes } = await import("@plenvaro/api/routes/org/org-ranges");
    const { createRolesPort } = await import("./positions/roles-port.ts");
    return [
      ...organizationRoutes(server.shared(organizations)),
      ...roleRoutes(createRolesPort(server.roles)),
      ...orgPositionRoutes(orgOf),
      ...orgAssignmentRoutes(orgOf),
      ...orgRangeRoutes(orgOf),
    ];
  },
  listeners: { "approval.decided": (org, event) => org.countDecision(event) },
});
