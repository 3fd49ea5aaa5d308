import type { Route } from "@plenvaro/api";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import type { Server } from "../assembly/server.ts";
import { models } from "../models/feature.ts";
import { work } from "../work/feature.ts";
import type { Runs } from "./create-runtime.ts";
import { createRunLimitsSettings, RUN_LIMITS_FILE, type RunLimitsSettings } from "./limits/time-limits.ts";

export { SHARED_RUN_HOOKS } from "./run-part.ts";

/** The runs of agents on matters. Other features add to them through their members `tools`, `offers` and `runs`. */
export const runs: Feature<Runs, RunLimitsSettings> = defineFeature({
  name: "runs",
  files: { [RUN_LIMITS_FILE]: { of: "shared" } },
  start(server): RunLimitsSettings {
    server.shared(work).runManagerOf = (brand) => brand.use(runs);
    server.shared(work).isUsableModel = async (brand, model) => (await brand.use(models)).refOf(model) !== undefined;
    return createRunLimitsSettings(server);
  },
  async install(brand): Promise<Runs> {
    const { createRuntime } = await import("./create-runtime.ts");
    return createRuntime(brand, brand.server.shared(runs));
  },
  // Installing repairs the matters whose run the last stop of the server cut off.
  isWantedAtStart: ({ id, server }) => server.eventLog.latest(id, "run.started") !== undefined,
  paths: ["/v1/matters/:id/live", "/v1/runs", "/v1/settings/run-limits"],
  async routes(moduleOf, server): Promise<Route[]> {
    const { runLimitRoutes, runRoutes } = await import("@plenvaro/api/routes/runs");
    return [...runRoutes(async (actor) => (await moduleOf(actor)).desk), ...runLimitRoutes(server.shared(runs))];
  },
  listeners: { "assignment.revoked": (module) => module.stopRevoked() },
});

/** In all brands together. */
export function countLiveRuns({ brands }: Server): number {
  return brands.ids().reduce((count, id) => count + (brands.peek(id)?.peek(runs)?.active().length ?? 0), 0);
}
