/*
 * Connects positions to the rest of the server: its state file, routes, executor, listener and
 * assistant ports. The hooks hold almost no logic and hand over to the `Positions` module of the
 * brand concerned. That module and the route code are imported dynamically, and `Positions` is
 * imported only as a type, so loading the declaration does not load them.
 */
import type { Route } from "@plenvaro/api";
import type { Persona } from "@plenvaro/roles";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { organizations } from "../organizations/feature.ts";
import { workTools } from "./assistant/tool-specs.ts";
import type { Positions } from "./positions.ts";

const PERSONAS_FILE = "personas.json";

/** For a later feature to fill. */
export interface PositionSlots {
  /** What an official update has put in place of a packaged position's persona. */
  officialPersona?(position_id: string): Persona | undefined;
}

/** Working in a position: whose it is, which duty takes a request, who its agent is, and how its week went. */
export const positions: Feature<Positions, PositionSlots> = defineFeature({
  name: "positions",
  files: { [PERSONAS_FILE]: { of: "brand" } },
  start(server): PositionSlots {
    // Fills a hook on the organizations feature, which this one already imports; an import the
    // other way would make a cycle. The brand is looked up on each call, since the hook serves
    // every workspace of the server.
    server.shared(organizations).reshape.retargetMatters = async (workspace_id, move) =>
      (await server.brands.forWorkspace(workspace_id).use(positions)).retargetMatters(move);
    // Starts out empty, so whoever reads `officialPersona` must allow for its absence.
    return {};
  },
  async install(brand): Promise<Positions> {
    const { createPositions } = await import("./positions.ts");
    return createPositions(brand, PERSONAS_FILE);
  },
  paths: [
    "get /v1/positions",
    "/v1/positions/:id/abilities",
    "/v1/positions/:id/matters",
    "/v1/positions/:id/weekly-report",
    "/v1/scopes",
    "/v1/matters/:id/promote",
    "/v1/matters/:id/reroute",
    "/v1/personas",
    "/v1/persona-changes",
  ],
  async routes(moduleOf): Promise<Route[]> {
    const { positionRoutes } = await import("@plenvaro/api/routes/positions/positions");
    const { personaRoutes } = await import("@plenvaro/api/routes/positions/personas");
    // Persona routes get only the `personas` part of the module, resolved for the actor of each
    // request.
    return [...positionRoutes(moduleOf), ...personaRoutes(async (actor) => (await moduleOf(actor)).personas)];
  },
  runs: { persona: (module, run) => module.personaOfRun(run) },
  executors: {
    persona: {
      spec: { id: "persona", readback: "local" },
      currentOf: ({ personas }, change) => personas.factsOf(change),
      apply: async ({ personas }, change) => personas.applyChange(change),
    },
  },
  listeners: { "approval.decided": (module, { subject }) => subject && module.followRouteChoice(subject.id) },
  assistant: {
    // The module is asked for inside each function, so building the port does not need it yet.
    positions: (brand) => ({
      mine: async (actor) => (await brand.use(positions)).assistant.mine(actor),
      open: async (actor, request) => (await brand.use(positions)).assistant.open(actor, request),
    }),
    progress: (brand) => ({
      progressOf: async (actor, dispatch) => (await brand.use(positions)).assistant.progressOf(actor, dispatch),
    }),
    // The tool list is ready at once, while the functions behind it wait for the first call.
    tools: (brand) => workTools(async () => (await brand.use(positions)).assistant.tools),
  },
});
