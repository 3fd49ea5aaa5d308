/*
 * Joins the parts of the desk into one port for a brand. A call for one desk first goes through
 * `positionOf`, which refuses an id other than the caller's own assignment, and only then reads
 * cards, figures or tiles. The queue's cards are gathered unsorted, split from the reports, then
 * filtered and folded, so each step relies on the one before it.
 */
import type { WorkstationPort } from "@plenvaro/api";
import { filterCards, foldSortedCards } from "@plenvaro/deck/cards";
import { cards } from "../cards/feature.ts";
import { blockOf, queryOf, sectionsOf, summaryOf } from "./dashboard/dashboard.ts";
import { createHomeTiles } from "./dashboard/home-tiles.ts";
import { queryContextOf } from "./dashboard/query-context.ts";
import { dataMapOf } from "./data-map.ts";
import { positionOf, positionsOf } from "./desk-positions.ts";
import { cardsOf, splitQueue, type DeskContext } from "./queue/desk-cards.ts";
import { collectEntityLabels } from "./queue/entity-labels.ts";
import { decideFolded } from "./queue/folded-decision.ts";
import { inboxOf } from "./queue/inbox.ts";
import { instruct } from "./queue/instruct.ts";
import { labelsFor } from "./record-names.ts";

/** What a person does at their desks in one brand, each within their rights. */
export function createDeskPort(desk: DeskContext, tilesFile: string): WorkstationPort {
  const { brand } = desk;
  // Made once per port, so its calls share one opened tiles file.
  const tiles = createHomeTiles(brand, tilesFile);
  return {
    async summary(caller, id, range) {
      const position = positionOf(brand, caller, id);
      // Only the queue is counted; the reports are left out of the summary.
      return summaryOf(brand, position, splitQueue(await cardsOf(desk, caller, position)).queue, range);
    },

    async cards(caller, id, filter, withBase) {
      const { queue, reports } = splitQueue(await cardsOf(desk, caller, positionOf(brand, caller, id), withBase));
      const { cards: matching, pinned_p0, counts } = filterCards(queue, filter);
      // This folding expects sorted cards, which `filterCards` has just provided. Folding the raw
      // queue here would break that.
      const folded = foldSortedCards(matching);
      return { queue: folded, pinned_p0, reports, counts: { ...counts, folded: folded.length } };
    },

    async decide(caller, id, decision) {
      // Called for its refusal alone: it throws unless the id is the caller's live assignment, and
      // the position itself isn't needed.
      positionOf(brand, caller, id);
      return decideFolded(desk, caller, decision);
    },

    async instruct(caller, id, card_id, instruction) {
      positionOf(brand, caller, id);
      return instruct(desk, caller, card_id, instruction);
    },

    async view(caller, id) {
      const position = positionOf(brand, caller, id);
      return { position, sections: sectionsOf(brand, position, await queryContextOf(brand, position)) };
    },

    // These arrows are `async` so that a throw from `positionOf` reaches the caller as a rejected
    // promise.
    block: async (caller, id, block_id, range) => blockOf(brand, positionOf(brand, caller, id), block_id, range),
    query: async (caller, id, name, range) => queryOf(brand, positionOf(brand, caller, id), name, range),
    tiles: async (caller, id, range) => tiles.compute(positionOf(brand, caller, id), range),
    selectTiles: async (caller, id, tile_ids) => tiles.select(positionOf(brand, caller, id), tile_ids),
    dataMap: async (_caller, assignment_id) => dataMapOf(brand, assignment_id),
    inbox: (caller, filter) => inboxOf(desk, caller, filter),

    async entityLabels(caller, card_id) {
      // Refuses a card that the caller may not see.
      const { id } = (await brand.use(cards)).approvals.get(caller, card_id);
      const item = brand.cards.require(id);
      // Labels are resolved with all of the person's positions in the brand, since this call names
      // a card and no desk.
      const held = positionsOf(brand, caller).map(({ position_id }) => position_id);
      return collectEntityLabels(item, await labelsFor(brand, held, [item]));
    },
  };
}
