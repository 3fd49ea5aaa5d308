/*
 * Plugs the merchant's boundary decisions into the server. At start it wraps the shared approval
 * bus and fills the support slot, through which mail judgment and answer writing reach a brand's
 * module. Runs get their rules, a prompt section and the change guard from the same module.
 */
import type { Route } from "@plenvaro/api";
import { defineFeature, type Feature } from "../../assembly/feature.ts";
import { cards } from "../../cards/feature.ts";
import { support } from "../feature.ts";
import { guardingQuestions } from "./question-bus.ts";
import type { SupportBoundaries } from "./support-boundaries.ts";

const BOUNDARIES_FILE = "support-boundaries.json";

/** What only the merchant can decide about customers' cases: asked once, then kept, and part of every prompt. */
export const supportBoundaries: Feature<SupportBoundaries> = defineFeature<SupportBoundaries>({
  name: "support-boundaries",
  files: { [BOUNDARIES_FILE]: { of: "brand" } },
  start(server): undefined {
    // Looked up per call, because the one shared bus carries cards of different workspaces.
    const boundariesOf = (workspace_id: string) => server.brands.forWorkspace(workspace_id).use(supportBoundaries);
    server.shared(cards).wrapBus((bus) => guardingQuestions(bus, server, boundariesOf));
    server.shared(support).boundaries = (brand) => brand.use(supportBoundaries);
  },
  install: async (brand) => (await import("./support-boundaries.ts")).createSupportBoundaries(brand, BOUNDARIES_FILE),
  paths: ["/v1/support-boundaries"],
  async routes(moduleOf): Promise<Route[]> {
    const { supportBoundaryRoutes } = await import("@plenvaro/api/routes/support/boundaries");
    return supportBoundaryRoutes(async (actor) => (await moduleOf(actor)).port);
  },
  runs: {
    supportRules: ({ rules }) => rules,
    sections: (module, { role }) => module.sectionsFor(role),
    changeGuard: (module, change) => module.guardChange(change),
  },
  listeners: { "approval.decided": (module, { subject }) => subject && module.follow(subject.id) },
});
