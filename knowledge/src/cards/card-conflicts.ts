import { canConflict, cardConflictNote } from "../clashes/conflict-notes.ts";
import { PRODUCT_FACT_SUBJECT_TYPE } from "../clashes/product-facts.ts";
import { variantKeyOf } from "./card-rows.ts";
import type { CardTable } from "./card-table.ts";
import type { FactCard } from "./fact-card.ts";
import { allOf, where } from "./visibility.ts";

/** Writes a note on each live card of the same subject that says otherwise. Gives the card with its own notes. */
export function noteConflicts(table: CardTable, card: FactCard): FactCard {
  // A historical case is true of its own time, and contradicts nothing.
  if (card.layer === "historical_case" || card.status === "retired") return card;
  if (!canConflict(card)) return card;
  const rivals = table.select(
    allOf(
      where(
        "subject_key = ? AND id <> ? AND status <> 'retired' AND layer <> 'historical_case'",
        card.subject.key,
        card.id,
      ),
      // A product fact's key names its product already, however each source spells it.
      card.subject.type === PRODUCT_FACT_SUBJECT_TYPE ? undefined : where("variant_key = ?", variantKeyOf(card)),
    ),
  );
  let noted = card;
  for (const rival of rivals) {
    const note = cardConflictNote(card, rival);
    if (note === undefined) continue;
    table.write(withNote(rival, card.id, cardConflictNote(rival, card) ?? note));
    noted = withNote(noted, rival.id, note);
  }
  return noted;
}

/** Takes the notes about this card off the others. Gives the card without its own. */
export function clearConflicts(table: CardTable, card: FactCard): FactCard {
  for (const conflict of card.conflicts ?? []) {
    const other = table.get(conflict.with);
    if (other) table.write({ ...other, conflicts: notesApartFrom(other, card.id) });
  }
  return { ...card, conflicts: [] };
}

function withNote(card: FactCard, other_id: string, note: string): FactCard {
  return { ...card, conflicts: [...notesApartFrom(card, other_id), { with: other_id, note }] };
}

function notesApartFrom({ conflicts = [] }: FactCard, other_id: string) {
  return conflicts.filter((conflict) => conflict.with !== other_id);
}
