import { archiveRoutes, type Route } from "@plenvaro/api";
import { DAY_MS } from "@plenvaro/txn";
import { defineFeature, type Feature } from "../../assembly/feature.ts";
import type { WorkArchive } from "./archive.ts";
import { SEEN_FILE, SEEN_MIGRATIONS } from "./seen-store.ts";

/** Putting matters away and finding them again. It comes after the runs and the models, which it asks. */
export const archive: Feature<WorkArchive> = defineFeature<WorkArchive>({
  name: "work-archive",
  files: { [SEEN_FILE]: { of: "brand", migrations: SEEN_MIGRATIONS } },
  install: async (brand) => (await import("./archive.ts")).createWorkArchive(brand),
  routes: (moduleOf): Route[] => archiveRoutes(moduleOf),
  jobs: { "idle-matters": { everyMs: DAY_MS, run: (module) => module.archiveIdle() } },
});
