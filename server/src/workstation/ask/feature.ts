import type { Route } from "@plenvaro/api";
import type { AskPort } from "@plenvaro/api/routes/workstation/ask";
import type { InlineAttachmentsPort } from "@plenvaro/api/routes/shared/inline-attachments";
import type { Brand } from "../../assembly/brand.ts";
import { defineFeature, type Feature } from "../../assembly/feature.ts";

/** For a later feature to fill. */
export interface AskSlots {
  /** Without it nobody can send anything along with their question. */
  inlineAttachments?: (brand: Brand) => InlineAttachmentsPort;
}

/** One private question to the model, about a card or a matter that the asker can see. */
export const ask: Feature<AskPort, AskSlots> = defineFeature<AskPort, AskSlots>({
  name: "ask",
  start: (): AskSlots => ({}),
  install: async (brand) => (await import("./ask.ts")).createAskPort(brand, brand.server.shared(ask)),
  paths: ["/v1/ask"],
  routes: async (portOf): Promise<Route[]> => (await import("@plenvaro/api/routes/workstation/ask")).askRoutes(portOf),
});
