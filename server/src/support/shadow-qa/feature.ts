import type { Route } from "@plenvaro/api";
import { defineFeature, type Feature } from "../../assembly/feature.ts";
import { SHADOW_QA_FILE, SHADOW_QA_MIGRATIONS } from "./migrations.ts";
import type { ShadowQa } from "./shadow-qa.ts";

/** Compares the AI's drafts with the replies that people sent instead, before anybody lets it answer by itself. */
export const shadowQa: Feature<ShadowQa> = defineFeature({
  name: "shadow-qa",
  files: { [SHADOW_QA_FILE]: { of: "brand", migrations: SHADOW_QA_MIGRATIONS } },
  install: async (brand): Promise<ShadowQa> => (await import("./shadow-qa.ts")).createShadowQa(brand),
  paths: ["/v1/shadow-qa"],
  async routes(moduleOf): Promise<Route[]> {
    const { shadowQaRoutes } = await import("@plenvaro/api/routes/support/shadow-qa");
    return shadowQaRoutes(moduleOf);
  },
  erase: (module, { subject }) => module.erase(subject),
});
