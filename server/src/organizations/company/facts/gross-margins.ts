/*
 * Keeps a brand's gross margins as cards in its knowledge store. Saving adds a new card and then
 * retires those with the same key, and removing retires one card. Both find existing margins
 * through the list, so a card that `entryOf` rejects is neither replaced nor removable here. A
 * server without a store lists nothing, but refuses to save.
 */
import { ApiError, type GrossMarginEntry, type GrossMarginsPort } from "@plenvaro/api";
import type { Brand } from "../../../assembly/brand.ts";
import {
  entryOf,
  GROSS_MARGIN_SUBJECT,
  grossMarginCard,
  grossMarginKey,
  type GrossMarginCard,
  type StoredFactCard,
} from "./gross-margin-card.ts";

/** What gross margins need of one brand's knowledge store. */
export interface FactCards {
  /** Oldest first. */
  bySubjectType(type: string): Promise<StoredFactCard[]>;
  /** Stores the card as an active one. */
  add(card: GrossMarginCard): Promise<StoredFactCard>;
  retire(id: string, by: string): Promise<void>;
}

export function createGrossMargins(brand: Brand, factCards: () => Promise<FactCards | undefined>): GrossMarginsPort {
  async function list(): Promise<GrossMarginEntry[]> {
    const cards = (await (await factCards())?.bySubjectType(GROSS_MARGIN_SUBJECT)) ?? [];
    return cards.flatMap((card) => entryOf(card) ?? []);
  }

  async function requireStore(): Promise<FactCards> {
    const store = await factCards();
    if (!store) throw new ApiError("not_implemented", "这台服务器没有知识库，存不了毛利率");
    return store;
  }

  return {
    list,

    /** The old card is retired last: a crash leaves two margins for a while, and never none. */
    async save({ person_id: owner }, margin) {
      const store = await requireStore();
      // This must be read before the new card is added, or that card would match its own key and
      // be retired below. Keys ignore case: "Shoes" and "shoes" in the category scope both give
      // "gross_margin:category:shoes". Several matches are possible after an interrupted save, and
      // all of them are retired.
      const replaced = (await list()).filter((entry) => grossMarginKey(entry) === grossMarginKey(margin));
      const card = grossMarginCard({ ...margin, workspace_id: brand.id, at: brand.clock.now(), owner });
      const { id: fact_card_id, updated_at } = await store.add(card);
      for (const entry of replaced) await store.retire(entry.fact_card_id, owner);
      return { ...card.structured, fact_card_id, updated_at, updated_by: owner };
    },

    async remove({ person_id }, id) {
      // The id has to be one of the listed margins, so that no other kind of knowledge card can be
      // retired by this way.
      const isMargin = (await list()).some(({ fact_card_id }) => fact_card_id === id);
      if (!isMargin) throw new ApiError("not_found", "没有这条毛利率");
      await (await requireStore()).retire(id, person_id);
    },
  };
}
