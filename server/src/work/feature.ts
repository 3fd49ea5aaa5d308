import { matterRoutes, type Route } from "@plenvaro/api";
import { WORK_FILE, WORK_MIGRATIONS } from "@plenvaro/work/migrations";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import type { RunManagerSlot } from "./run-manager-port.ts";
import type { WorkModule } from "./work-module.ts";

/** Matters and their timelines. Every run of an agent begins in one. */
export const work: Feature<WorkModule, RunManagerSlot> = defineFeature({
  name: "work",
  files: { [WORK_FILE]: { of: "brand", migrations: WORK_MIGRATIONS } },
  start: (): RunManagerSlot => ({}),
  async install(brand): Promise<WorkModule> {
    const { createWorkModule } = await import("./work-module.ts");
    return createWorkModule(brand, brand.openStore(WORK_FILE), brand.server.shared(work));
  },
  routes: (moduleOf): Route[] => matterRoutes(async (actor) => (await moduleOf(actor)).matters),
});
