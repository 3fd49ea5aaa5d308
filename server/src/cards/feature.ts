/*
 * Declares the cards feature: its files, how it starts, what it installs for a brand and which
 * paths it serves. `startCards` makes the state that the whole server shares, and `install` builds
 * a brand's desk on top of it. The routes then reach the approvals, changes and lifetimes through
 * the desk of the acting person. The desk and the route modules are imported when they are first
 * needed, not when this module loads.
 */
import type { Route } from "@plenvaro/api";
import { MIGRATIONS } from "@plenvaro/txn";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import type { CardDesk } from "./desk/card-desk.ts";
import { CARDS_FILE, EXPIRY_FILE, startCards, type Cards } from "./start-cards.ts";

/**
 * Put into the `brandRows` conditions below for tables whose rows are picked by their card. `:ws`
 * stands for the workspace id.
 */
const OWN_CARDS = "SELECT id FROM approvals WHERE workspace_id = :ws";
/**
 * The same by change. Reservations must also have a counter that starts with the workspace id and
 * a bar: for "a", the counter "a|x" gives position 1 and fits, while "ba|x" gives 2 and "ab|x"
 * gives 0.
 */
const OWN_CHANGES = "SELECT id FROM changes WHERE workspace_id = :ws";

/** Approval cards: the one road by which anything leaves the house. Other features reach it as `brand.cards`. */
export const cards: Feature<CardDesk, Cards> = defineFeature({
  name: "cards",
  files: {
    [CARDS_FILE]: {
      of: "shared",
      migrations: MIGRATIONS,
      fullSync: true,
      brandRows: {
        approval_contexts: `id IN (${OWN_CARDS})`,
        approval_revisions: `id IN (${OWN_CARDS})`,
        approval_events: `item_id IN (${OWN_CARDS})`,
        tokens: `item_id IN (${OWN_CARDS})`,
        change_approvals: `change_id IN (${OWN_CHANGES})`,
        reservations: `change_id IN (${OWN_CHANGES}) AND instr(counter, :ws || '|') = 1`,
        apply_locks: false,
        event_outbox: false,
      },
    },
    [`${CARDS_FILE}.lock`]: { of: "machine" },
    [EXPIRY_FILE]: { of: "brand" },
  },
  start: startCards,
  afterImport: ({ id, server }) => server.shared(cards).txn.executor.settleImported(id),
  async install(brand) {
    const { createCardDesk } = await import("./desk/card-desk.ts");
    return createCardDesk(brand, brand.server.shared(cards));
  },
  paths: [
    "get /v1/approvals",
    "get /v1/approvals/:id",
    "/v1/approvals/past",
    "/v1/approvals/decide-batch",
    "/v1/approvals/:id/decide",
    "/v1/approvals/:id/claim",
    "/v1/approvals/:id/release",
    "/v1/approvals/:id/undo",
    "/v1/approvals/:id/follow-undo",
    "/v1/approvals/:id/withdraw",
    "/v1/approvals/:id/retry",
    "/v1/approvals/:id/abandon",
    "/v1/changes",
    "/v1/card-expiry",
  ],
  // `deskOf` is called inside the callbacks, with the actor they are given, so building the routes
  // doesn't need a desk yet.
  async routes(deskOf): Promise<Route[]> {
    const { approvalRoutes } = await import("@plenvaro/api/routes/cards/approvals");
    const { changeRoutes } = await import("@plenvaro/api/routes/cards/changes");
    const { cardExpiryRoutes } = await import("@plenvaro/api/routes/cards/card-expiry");
    return [
      ...approvalRoutes(async (actor) => (await deskOf(actor)).approvals),
      ...changeRoutes(async (actor) => (await deskOf(actor)).changes),
      ...cardExpiryRoutes(async (actor) => (await deskOf(actor)).lifetimes),
    ];
  },
});
