import type { Route, WorkstationPort } from "@plenvaro/api";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { scopedPort } from "../assembly/http/ports.ts";
import type { Server } from "../assembly/server.ts";
import type { WorkstationSlots } from "./slots.ts";
import type { Workstation } from "./workstation.ts";

const TILES_FILE = "home-tiles.json";

/** A position's desk: its cards in order of urgency, beside the figures that it may see. And each person's inbox. */
export const workstation: Feature<Workstation, WorkstationSlots> = defineFeature<Workstation, WorkstationSlots>({
  name: "workstation",
  files: { [TILES_FILE]: { of: "brand" } },
  start: () => ({}),
  async install(brand): Promise<Workstation> {
    const { createWorkstation } = await import("./workstation.ts");
    return createWorkstation(brand, brand.server.shared(workstation), TILES_FILE);
  },
  paths: [
    "get /v1/inbox",
    "/v1/approvals/:id/labels",
    "/v1/positions/:id/cards",
    "/v1/positions/:id/summary",
    "/v1/positions/:id/view",
    "/v1/positions/:id/blocks",
    "/v1/positions/:id/queries",
    "/v1/positions/:id/tiles",
    "/v1/positions/:id/ontology",
  ],
  async routes(_moduleOf, server): Promise<Route[]> {
    const { queueRoutes } = await import("@plenvaro/api/routes/workstation/queue");
    const { dashboardRoutes } = await import("@plenvaro/api/routes/workstation/dashboard");
    const port = brandWorkstationPort(server);
    return [...queueRoutes(port), ...dashboardRoutes(port)];
  },
});

/** One port for all brands: each call goes to the desk of its caller's. */
function brandWorkstationPort(server: Server): WorkstationPort {
  return scopedPort(
    async (workspace_id) => (await server.brands.forWorkspace(workspace_id).use(workstation)).desk,
    () => server.startup.workspace_id,
  );
}
