/*
 * Declares the archive to the server: its store file, paths, routes and a daily job that puts idle
 * matters away. The archive's code and its routes are imported inside `install` and `routes`, not
 * along with this declaration.
 */
import type { Route } from "@plenvaro/api";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { defineFeature, type Feature } from "../../assembly/feature.ts";
import type { WorkArchive } from "./archive.ts";
import { SEEN_FILE, SEEN_MIGRATIONS } from "./seen-store.ts";

/** Putting matters away and finding them again. It comes after the runs and the models, which it asks. */
export const archive: Feature<WorkArchive> = defineFeature<WorkArchive>({
  name: "work-archive",
  files: { [SEEN_FILE]: { of: "brand", migrations: SEEN_MIGRATIONS } },
  install: async (brand) => (await import("./archive.ts")).createWorkArchive(brand),
  paths: [
    "/v1/work/archive",
    "/v1/work/search",
    "/v1/matters/:id/archive",
    "/v1/matters/:id/unarchive",
    "/v1/matters/:id/seen",
  ],
  async routes(moduleOf): Promise<Route[]> {
    const { archiveRoutes } = await import("@plenvaro/api/routes/work/archive");
    // The sweep is awaited before the routes get the module, so their reads see settled handoffs.
    return archiveRoutes(async (actor) => {
      const module = await moduleOf(actor);
      await module.sweepHandoffs();
      return module;
    });
  },
  jobs: { "idle-matters": { title: "归档搁着没动的事", everyMs: DAY_MS, run: (module) => module.archiveIdle() } },
});
