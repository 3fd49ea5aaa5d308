import type { Route } from "@plenvaro/api";
import type { AskPort } from "@plenvaro/api/routes/workstation/ask";
import { defineFeature, type Feature } from "../../assembly/feature.ts";

/** One private question to the model, about a card or a matter that the asker can see. */
export const ask: Feature<AskPort> = defineFeature<AskPort>({
  name: "ask",
  install: async (brand) => (await import("./ask.ts")).createAskPort(brand),
  paths: ["/v1/ask"],
  routes: async (portOf): Promise<Route[]> => (await import("@plenvaro/api/routes/workstation/ask")).askRoutes(portOf),
});
