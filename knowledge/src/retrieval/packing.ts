import { type FactCard, resolveProvenanceGrade } from "../cards/fact-card.ts";

/**
 * Fresh cards with a source first, then those without one, then the stale. Inside a tier the given order holds, so a
 * synced source doesn't outrank a better match that merely names its source.
 */
export function rankByVerification(cards: readonly FactCard[]): FactCard[] {
  const { sound = [], unverified = [], stale = [] } = Object.groupBy(cards, tierOf);
  return [...sound, ...unverified, ...stale];
}

/** The cards that go into a context: the doubtful ones are the first to fall out of a full one. */
export function packToBudget(cards: readonly FactCard[], budget: number, k: number): FactCard[] {
  return firstWithin(rankByVerification(cards), budget, k);
}

/** The very first card goes in whatever its length. After one that doesn't fit, no smaller one is tried. */
export function firstWithin(cards: readonly FactCard[], budget: number, k: number): FactCard[] {
  const taken: FactCard[] = [];
  let used = 0;
  for (const card of cards) {
    used += card.statement.length;
    if (taken.length >= k || (used > budget && taken.length > 0)) break;
    taken.push(card);
  }
  return taken;
}

function tierOf(card: FactCard): "sound" | "unverified" | "stale" {
  if (card.verification_state === "stale") return "stale";
  return resolveProvenanceGrade(card) === "unverified" ? "unverified" : "sound";
}
