/*
 * Turns an approval item into two short lists for its card: evidence chips, which hold message
 * keys with counts, and entity chips, which hold record names. Both get names from the label
 * function that the caller passes in, and neither changes the item. Each list has a fixed limit,
 * so what is added first is what keeps its place.
 */
import type { ApprovalItem } from "@plenvaro/contracts";
import type { EntityChip, EvidenceChip, LabelOf } from "../deck-card.ts";
import { isOrderRef, targetOf } from "./item-facts.ts";

const MAX_EVIDENCE_CHIPS = 4;
const MAX_ENTITY_CHIPS = 6;

/** What was checked and read before the card was proposed. */
export function evidenceChipsOf({ evidence }: ApprovalItem, label: LabelOf): EvidenceChip[] {
  const { precheck, diff, citations = [], provenance } = evidence;
  const outcomes = Object.values(precheck);
  const orders = provenance.seen.filter(isOrderRef);
  const [order, ...otherNames] = orders.map((ref) => label(ref)).filter(Boolean);

  const chips: EvidenceChip[] = [];
  const count = (label_key: string, count: number): void => {
    if (count > 0) chips.push({ label_key, params: { count } });
  };
  if (outcomes.length > 0) chips.push({ label_key: verdictKeyOf(outcomes) });
  if (diff) chips.push({ label_key: "evidence.diff" });
  count("evidence.citation", citations.length);
  // One name found gives a chip with that name. No name, or several, gives a count of the order
  // refs, unnamed ones included.
  if (order && otherNames.length === 0) chips.push({ label_key: "evidence.order_checked", params: { order } });
  else count("evidence.orders_checked", orders.length);
  count("evidence.records_read", provenance.seen.length - orders.length);
  // Up to five chips can be pushed, so when all are present the records_read chip is the one cut.
  return chips.slice(0, MAX_EVIDENCE_CHIPS);
}

function verdictKeyOf(outcomes: string[]): string {
  if (outcomes.includes("fail") || outcomes.includes("block")) return "evidence.precheck.fail";
  return outcomes.includes("review") || outcomes.includes("empty") ? "evidence.precheck.warn" : "evidence.precheck.ok";
}

/** The records that a card refers to, by name. `dropped` counts those that are withheld from the viewer. */
export function entityChipsOf(item: ApprovalItem, labelOf: LabelOf): { chips: EntityChip[]; dropped: number } {
  const { provenance, citations = [] } = item.evidence;
  const cited = citations.map(({ fact_card_id }) => ({ type: "fact_card", id: fact_card_id }));
  const taken = new Set<string>();
  const chips: EntityChip[] = [];
  let dropped = 0;
  for (const ref of [targetOf(item), item.subject.object, ...provenance.seen, ...cited]) {
    const key = `${ref.type}:${ref.id}`;
    if (taken.has(key)) continue;
    // Marked before its label is asked for, so a withheld record met twice adds one to `dropped`.
    taken.add(key);
    const label = labelOf(ref);
    // Null means withheld and counts even once the chips are full; an empty label is skipped
    // uncounted.
    if (label === null) dropped++;
    else if (label && chips.length < MAX_ENTITY_CHIPS) chips.push({ type: ref.type, id: ref.id, label });
  }
  return { chips, dropped };
}
