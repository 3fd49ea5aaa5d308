import { approvalRoutes, cardExpiryRoutes, changeRoutes } from "@plenvaro/api";
import { MIGRATIONS } from "@plenvaro/txn";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import type { CardDesk } from "./desk/card-desk.ts";
import { CARDS_FILE, EXPIRY_FILE, startCards, type Cards } from "./start-cards.ts";

/** Approval cards: the one road by which anything leaves the house. Other features reach it as `brand.cards`. */
export const cards: Feature<CardDesk, Cards> = defineFeature({
  name: "cards",
  files: {
    [CARDS_FILE]: { of: "shared", migrations: MIGRATIONS, fullSync: true },
    [`${CARDS_FILE}.lock`]: { of: "machine" },
    [EXPIRY_FILE]: { of: "brand" },
  },
  start: startCards,
  async install(brand) {
    const { createCardDesk } = await import("./desk/card-desk.ts");
    return createCardDesk(brand, brand.server.shared(cards));
  },
  routes: (deskOf) => [
    ...approvalRoutes(async (actor) => (await deskOf(actor)).approvals),
    ...changeRoutes(async (actor) => (await deskOf(actor)).changes),
    ...cardExpiryRoutes(async (actor) => (await deskOf(actor)).lifetimes),
  ],
});
