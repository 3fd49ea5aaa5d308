import type { FactCard, SalesStage } from "../cards/fact-card.ts";
import type { Knowledge } from "../create-knowledge.ts";
import type { ComparedEntry } from "../fingerprints/duplicates.ts";
import { currentFingerprint } from "../fingerprints/fingerprint.ts";
import { structuredText } from "./wording.ts";

/** Nothing for a card that isn't proposed, so that it can be repeated. */
export type Adopter = (card_id: string, by: string, options?: { stage?: SalesStage }) => FactCard | undefined;

/** Puts a proposed card in force, and retires what it replaces, as one step. */
export function createAdopter({ db, store, recheck }: Knowledge): Adopter {
  return (card_id, by, { stage } = {}) =>
    db.transaction(() => {
      if (store.getUnchecked(card_id)?.status !== "proposed") return undefined;
      if (stage) store.patch(card_id, { stage });
      const card = store.activate(card_id, by);
      recheck.retireSupersededBy(card, by);
      return card;
    });
}

/** The cards that a new fact may repeat. One that is in doubt or switched off keeps no new one out. */
export function existingRows({ store }: Knowledge, subject_type: string): ComparedEntry[] {
  return store
    .listUnchecked({ subject_type, status: ["proposed", "active"], enabled: true })
    .filter(({ verification_state = "fresh" }) => verification_state === "fresh")
    .map((card) => comparedEntry(card.id, card));
}

export function comparedEntry(
  id: string,
  card: Pick<FactCard, "subject" | "statement" | "structured" | "fact_fingerprint">,
): ComparedEntry {
  const question = structuredText(card, "question") ?? card.statement;
  const answer = structuredText(card, "answer") ?? card.statement;
  const category = card.subject.id ?? "";
  return { id, category, title: question, question, answer, fingerprint: currentFingerprint(card) };
}
