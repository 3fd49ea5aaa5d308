import { organizationRoutes, roleRoutes, type Route } from "@plenvaro/api";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { createOrganizations, type Organizations } from "./organizations.ts";
import { createRolesPort } from "./roles-port.ts";

/** Companies, their brands and the roles in them. Their records are the identity service's and the role store's. */
export const organizations: Feature<undefined, Organizations> = defineFeature({
  name: "organizations",
  start(server) {
    const companies = createOrganizations(server);
    companies.migrate({ workspace_id: server.startup.workspace_id });
    companies.settleModes();
    return companies;
  },
  routes: (_moduleOf, server): Route[] => [
    ...organizationRoutes(server.shared(organizations)),
    ...roleRoutes(createRolesPort(server.roles)),
  ],
});
