/*
 * Turns the approval items that a person can decide into the cards of one desk. Each item is given
 * one home among the person's positions, and the desk takes those whose home it is, so a card
 * doesn't show at two of their duties. The items are then projected with labels and joined with
 * live chats, and a caller splits the result into queue and reports.
 */
import type { DeskCaller, DeskPosition } from "@plenvaro/api";
import { isPluginDeskCard } from "@plenvaro/contracts/social";
import { isQueueCard, projectCard, sortCards, type DeckCard, type ProjectionContext } from "@plenvaro/deck/cards";
import { isWorkspaceBaseRole } from "@plenvaro/roles";
import type { Brand } from "../../assembly/brand.ts";
import { cards } from "../../cards/feature.ts";
import { shapeWiringOf } from "../../cards/index.ts";
import { positionsOf } from "../desk-positions.ts";
import { homeOf, type LiveItemsOf } from "../position-cards.ts";
import { labelsFor } from "../record-names.ts";
import type { WorkstationSlots } from "../slots.ts";
import type { RiskOf } from "./card-risks.ts";
import { withLiveChats } from "./live-chats.ts";

/** These reach a person as notifications. */
const UNLISTED_KINDS = ["system_alert", "digest"];

export interface DeskContext {
  brand: Brand;
  slots: WorkstationSlots;
  riskOf: RiskOf;
  liveItemsOf: LiveItemsOf;
}

/** Unsorted, since filtering sorts them. `withBase` adds the cards that lie with none of the person's duties. */
export async function cardsOf(
  desk: DeskContext,
  caller: DeskCaller,
  { position_id }: DeskPosition,
  withBase = false,
): Promise<DeckCard[]> {
  const { brand, slots, liveItemsOf } = desk;
  const held = positionsOf(brand, caller);
  const items = liveItemsOf(caller.person_id).filter((item) => {
    // Those are posted by hand, from the browser extension's panel.
    if (isPluginDeskCard(item)) return false;
    const home = homeOf(item, held);
    // With `withBase`, a desk also takes cards without a home and those whose home is a workspace
    // base role, which would otherwise show only at that base position.
    return home?.position_id === position_id || (withBase && (!home || isWorkspaceBaseRole(home.role_id)));
  });
  const context = { ...projectionFor(desk, caller), position_id, label: await labelsFor(brand, [position_id], items) };
  return withLiveChats(
    brand,
    slots,
    items.map((item) => projectCard(item, context)),
  );
}

/**
 * Shared by listing and deciding: `tokenFor` projects a card again and compares versions, so both
 * need the same viewer, wiring and risks.
 */
export function projectionFor(
  { brand, riskOf }: DeskContext,
  caller: DeskCaller,
): Omit<ProjectionContext, "position_id" | "label"> {
  const { mode } = brand.server;
  const { kinds } = brand.server.shared(cards);
  return {
    now: brand.clock.now(),
    viewer: caller.is_runtime ? undefined : caller.person_id,
    wiring: (item) => shapeWiringOf(item, mode, kinds),
    riskOf,
  };
}

export function splitQueue(all: readonly DeckCard[]): { queue: DeckCard[]; reports: DeckCard[] } {
  // Unlisted kinds are removed before the grouping, so they appear in neither list.
  const listed = all.filter(({ kind }) => !UNLISTED_KINDS.includes(kind));
  // `Object.groupBy` makes no key for an empty group, hence the defaults.
  const { queue = [], reports = [] } = Object.groupBy(listed, ({ kind, change_kind }) =>
    isQueueCard(kind, change_kind) ? "queue" : "reports",
  );
  // Reports don't pass through `filterCards`, so they are sorted here, while the queue is left for
  // it to sort.
  return { queue, reports: sortCards(reports) };
}
