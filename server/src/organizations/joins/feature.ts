/*
 * Wires joins into the server: a shared file, the routes, and a listener that hands decided
 * approvals to the brand's join module. `start` also leaves the organizations feature a function
 * that reads the shops which joins brought to a workspace.
 */
import type { Route } from "@plenvaro/api";
import { defineFeature, type Feature } from "../../assembly/feature.ts";
import { organizations } from "../feature.ts";
import { JOINS_FILE, JOINS_MIGRATIONS, joinStoreOf } from "./join-store.ts";
import type { Joins, JoinSlots } from "./joins.ts";

/** Folding a person's own workspace into a company's brand, and taking it out again. */
export const joins: Feature<Joins, JoinSlots> = defineFeature({
  name: "joins",
  files: { [JOINS_FILE]: { of: "shared", migrations: JOINS_MIGRATIONS } },
  start(server): JoinSlots {
    server.shared(organizations).rangeSources.joinedStores = (workspace_id) =>
      joinStoreOf(server.openStore(JOINS_FILE), workspace_id).storeRanges();
    // Starts empty because the slot is optional: `complete` calls `transferConnection` only if it
    // is there by then.
    return {};
  },
  async install(brand): Promise<Joins> {
    const { createJoin } = await import("./joins.ts");
    return createJoin(brand, brand.server.shared(joins));
  },
  paths: ["/v1/org/joins"],
  async routes(joinsOf): Promise<Route[]> {
    const { joinRoutes } = await import("@plenvaro/api/routes/people/joins");
    return joinRoutes(joinsOf);
  },
  listeners: { "approval.decided": (module, event) => module.onDecided(event) },
});
