import type { Route } from "@plenvaro/api";
import { defineFeature, type Feature } from "../../assembly/feature.ts";
import type { Sending } from "./sending.ts";

/** How an approved draft stands on its way out: on its card, and in the timeline of its matter. */
export const cardSending: Feature<Sending> = defineFeature<Sending>({
  name: "card-sending",
  install: async (brand) => (await import("./sending.ts")).createSending(brand),
  paths: ["/v1/approvals/:id/send"],
  routes: async (portOf): Promise<Route[]> =>
    (await import("@plenvaro/api/routes/cards/lifecycle")).sendingRoutes(portOf),
  listeners: {
    "approval.send_state": ({ timeline }, event) => timeline.onEvent(event),
    "approval.applied": ({ timeline }, event) => timeline.onEvent(event),
    "approval.apply_failed": ({ timeline }, event) => timeline.onEvent(event),
    "approval.withdrawn": ({ timeline }, event) => timeline.onEvent(event),
  },
});
