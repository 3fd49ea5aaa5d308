import { isCommitmentCard, type Knowledge } from "@plenvaro/knowledge";
import type { Brand } from "../../assembly/brand.ts";
import { ownerOf } from "../cards.ts";
import { AUTO } from "../events.ts";
import type { KnowledgeEntry } from "./payloads.ts";

const SUBJECT_TYPE = "official_knowledge";

/**
 * Makes the brand's live cards of a knowledge item those of `entries`, and gives their ids. A card whose words are the
 * same stays, so doing it again changes nothing. A commitment that no person has applied stays proposed.
 */
export function alignFactCards(
  { db, store }: Knowledge,
  brand: Brand,
  { item_id, entries, by }: { item_id: string; entries: readonly KnowledgeEntry[]; by: string },
): string[] {
  const owner = ownerOf(brand);
  const live = store
    .listUnchecked({ subject_type: SUBJECT_TYPE })
    .filter(({ status, provenance }) => status !== "retired" && provenance.some(({ ref }) => ref === item_id));
  const liveCardOf = ({ title, statement }: KnowledgeEntry) =>
    live.find((card) => card.subject.key === title && card.statement === statement);

  function add({ title, statement }: KnowledgeEntry): string {
    const card = store.propose({
      layer: "fact",
      domain: "knowledge",
      scope: [],
      sensitivity: "internal",
      subject: { type: SUBJECT_TYPE, key: title },
      statement,
      provenance: [{ source: "document", ref: item_id, at: brand.clock.now() }],
      confidence: { value: 0.9, state: "probable" },
      valid: {},
      owner,
      created_by: { kind: "agent", id: "content" },
    });
    if (by !== AUTO || !isCommitmentCard(card)) store.activate(card.id, by);
    return card.id;
  }

  return db.transaction(() => {
    const kept = new Set(entries.map(liveCardOf));
    for (const card of live) if (!kept.has(card)) store.retire(card.id, by);
    return entries.map((entry) => liveCardOf(entry)?.id ?? add(entry));
  });
}
