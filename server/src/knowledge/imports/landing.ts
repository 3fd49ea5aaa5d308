import {
  cardConflictNote,
  type FactCard,
  type Knowledge,
  matchAgainstExisting,
  PRODUCT_FACT_SUBJECT_TYPE,
} from "@plenvaro/knowledge";
import { comparedEntry, existingRows, importedCard, materialHash, type SourcedFact } from "@plenvaro/knowledge/imports";
import type { ConflictCheck } from "./extraction.ts";
import type { Contradiction } from "./import-cards.ts";

export interface Landing {
  landed: { fact: SourcedFact; card_id: string }[];
  contradictions: Contradiction[];
  /** They resemble a stored card, or were never checked for contradictions: a person has to look. */
  doubtful: Set<string>;
}

/** Proposes a card for each fact that the brand doesn't know yet. */
export function landFacts(
  knowledge: Knowledge,
  facts: readonly SourcedFact[],
  check: ConflictCheck,
  origin: { job_id: string; at: string; owner: string },
): Landing {
  const { store } = knowledge;
  const known = existingRows(knowledge, PRODUCT_FACT_SUBJECT_TYPE);
  const hashes = new Map([...new Set(facts.map(({ material }) => material))].map((one) => [one, materialHash(one)]));
  const cardOf = new Map<SourcedFact, string>();
  const landing: Landing = { landed: [], contradictions: [], doubtful: new Set() };

  for (const fact of facts) {
    const proposal = importedCard(fact, { ...origin, content_hash: hashes.get(fact.material) ?? "" });
    const match = matchAgainstExisting(comparedEntry("", proposal), known);
    const twin = match?.auto_mergeable ? store.getUnchecked(match.existing_id) : undefined;
    if (twin && cardConflictNote(proposal, twin) === undefined) {
      cardOf.set(fact, twin.id);
      continue;
    }
    const card = store.propose(proposal);
    cardOf.set(fact, card.id);
    landing.landed.push({ fact, card_id: card.id });
    if (match || check.unchecked.has(fact)) landing.doubtful.add(card.id);
  }

  const cardsOf = (ids: Iterable<string | undefined>) =>
    [...new Set(ids)].flatMap((id) => store.getUnchecked(id ?? "") ?? []);
  const fresh = new Set(landing.landed.map(({ card_id }) => card_id));
  const named = new Set<string>();
  function note(contradiction: Contradiction): void {
    const ids = contradiction.cards.map(({ id }) => id);
    if (ids.length < 2 || !ids.some((id) => fresh.has(id)) || ids.every((id) => named.has(id))) return;
    for (const id of ids) named.add(id);
    landing.contradictions.push(contradiction);
  }

  for (const { facts: clashing, ...conflict } of check.conflicts) {
    note({ ...conflict, cards: cardsOf(clashing.map((fact) => cardOf.get(fact))) });
  }
  // The store has compared figures too, also with what the brand knew before.
  for (const card of cardsOf(fresh)) {
    const rivals = cardsOf(card.conflicts?.map((conflict) => conflict.with) ?? []).filter(isStanding);
    const issue = card.conflicts?.find((conflict) => conflict.with === rivals[0]?.id)?.note ?? "";
    // The card quotes its rivals, so one that not everybody may read stays off it.
    if (!rivals.every(isCommon)) landing.doubtful.add(card.id);
    else note({ topic: card.subject.id ?? card.subject.key, issue, suggestion: "", cards: [card, ...rivals] });
  }
  landing.doubtful = landing.doubtful.difference(named);
  return landing;
}

/** One that is in doubt, or switched off, is what a new import comes to replace. */
function isStanding({ verification_state = "fresh", disabled_at }: FactCard): boolean {
  return verification_state === "fresh" && disabled_at === undefined;
}

function isCommon({ layer, scope, sensitivity }: FactCard): boolean {
  return layer === "fact" && scope.length === 0 && (sensitivity === "public" || sensitivity === "internal");
}
