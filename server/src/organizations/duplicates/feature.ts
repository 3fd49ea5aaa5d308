import { DAY_MS } from "@plenvaro/contracts/durations";
import { defineFeature, type Feature } from "../../assembly/feature.ts";
import type { Duplicates } from "./duplicates.ts";
import { PAIRS_FILE, PAIRS_MIGRATIONS } from "./pair-store.ts";

/** Once a day it looks for range groups, product lines and shops that a brand has twice, and asks about each pair. */
export const duplicates: Feature<Duplicates> = defineFeature({
  name: "org-duplicates",
  files: { [PAIRS_FILE]: { of: "brand", migrations: PAIRS_MIGRATIONS } },
  async install(brand) {
    const { createDuplicates } = await import("./duplicates.ts");
    return createDuplicates(brand);
  },
  paths: ["/v1/org/duplicate-pairs"],
  async routes(duplicatesOf) {
    const { duplicatePairRoutes } = await import("@plenvaro/api/routes/company/duplicate-pairs");
    return duplicatePairRoutes(duplicatesOf);
  },
  jobs: {
    "duplicate pairs": { title: "找出建重了的范围组、产品线和店铺", everyMs: DAY_MS, run: (module) => module.sweep() },
  },
  listeners: { "approval.decided": (module, event) => module.onDecided(event) },
});
