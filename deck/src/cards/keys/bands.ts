/*
 * Sorts cards into the fixed priority bands, from P0 to P3, and keeps the given order of the cards
 * within each band.
 */
import type { PriorityBand } from "../deck-card.ts";

export const BAND_ORDER: readonly PriorityBand[] = ["P0", "P1", "P2", "P3"];

const BAND_LABELS: Record<PriorityBand, string> = { P0: "马上处理", P1: "今天处理", P2: "排队中", P3: "有空再看" };

export interface BandGroup<Card> {
  band: PriorityBand;
  label: string;
  count: number;
  cards: Card[];
}

/** A group for every band, the empty ones too. */
export function groupByBand<Card extends { priority_band: string }>(all: readonly Card[]): BandGroup<Card>[] {
  return BAND_ORDER.map((band) => {
    // A card whose band is none of the four lands in no group, so the counts can add up to less
    // than `all`.
    const cards = all.filter(({ priority_band }) => priority_band === band);
    return { band, label: BAND_LABELS[band], count: cards.length, cards };
  });
}
