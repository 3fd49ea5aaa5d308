/*
 * Splits cards into those that match a filter and those kept in view regardless, and counts them
 * in the same pass. The cards are sorted first, so both lists stand in queue order. No card goes
 * into both.
 */
import type { CardSource, DeckCard } from "../deck-card.ts";
import { sortCards, type WaitingClass, waitingClassOf } from "./order.ts";

export interface CardFilter {
  position_id?: string;
  waiting?: WaitingClass;
  kind?: string;
  source?: CardSource;
}

export interface FilteredCards {
  cards: DeckCard[];
  /** The filter leaves them out, but a customer waits for them: they stay in view. */
  pinned_p0: DeckCard[];
  /** All but `matched` count every card, whatever the filter. */
  counts: { total: number; matched: number } & Record<WaitingClass, number>;
}

export function filterCards(all: readonly DeckCard[], filter: CardFilter = {}): FilteredCards {
  const cards: DeckCard[] = [];
  const pinned_p0: DeckCard[] = [];
  const waiting = { customer_waiting: 0, nobody_waiting: 0 };
  for (const card of sortCards(all)) {
    const waitingClass = waitingClassOf(card);
    // Counted before the filter is applied, so the two classes add up to `total`.
    waiting[waitingClass]++;
    if (matches(card, filter)) cards.push(card);
    else if (waitingClass === "customer_waiting") pinned_p0.push(card);
  }
  return { cards, pinned_p0, counts: { total: all.length, ...waiting, matched: cards.length } };
}

function matches(card: DeckCard, { position_id, waiting, kind, source }: CardFilter): boolean {
  // An absent field lets every card pass, so an empty filter matches all and pins none. The fields
  // that are given must all agree.
  return (
    (position_id === undefined || position_id === card.position_id) &&
    (waiting === undefined || waiting === waitingClassOf(card)) &&
    (kind === undefined || kind === card.kind) &&
    (source === undefined || source === card.source)
  );
}
