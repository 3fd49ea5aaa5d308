/*
 * Registers card rewriting with the server. Its tools and listeners pass their calls to one
 * Revision module, and both that module and the routes are imported only when they are asked for.
 */
import type { Route } from "@plenvaro/api";
import { defineFeature, type Feature, type Listener, type Tool } from "../../assembly/feature.ts";
import { CARD_TOOL_OFFERS } from "./card-tool-offers.ts";
import type { Revision } from "./revision.ts";

const callTool: Tool<Revision> = (module, call) => module.callTool(call);
/**
 * Approval, withdrawal and expiry all end here, so notes are settled however a card ends; an event
 * without a subject is passed over.
 */
const settleNotes: Listener<Revision> = (module, { subject }) => subject && module.settleNotes(subject.id);

/** Has a draft written again, by the rewriter that its feature names in `cards`. Nothing here decides a card. */
export const cardRevision: Feature<Revision> = defineFeature<Revision>({
  name: "card-revision",
  install: async (brand) => (await import("./revision.ts")).createRevision(brand),
  paths: ["/v1/approvals/:id/revise", "/v1/approvals/:id/restage"],
  routes: async (portOf): Promise<Route[]> =>
    (await import("@plenvaro/api/routes/cards/lifecycle")).revisionRoutes(portOf),
  tools: { list_my_cards: callTool, rewrite_card: callTool, restage_card: callTool },
  offers: CARD_TOOL_OFFERS,
  listeners: { "approval.decided": settleNotes, "approval.withdrawn": settleNotes, "approval.expired": settleNotes },
});
