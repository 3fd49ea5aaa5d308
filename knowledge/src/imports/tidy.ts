/*
 * Brings the product facts of a knowledge base under one name per product and retires the repeats
 * that this reveals. The live cards are read once, a canonical name is worked out for each product
 * name, and then each product gets its own transaction in which its cards are renamed first and
 * merged second. Merging needs that order, since repeats are only looked for among the cards of
 * one product. Afterwards the live cards are read again, and the conflict pairs from before and
 * after are compared to count what was cleared, what is left and what is new.
 */
import { setImmediate } from "node:timers/promises";
import type { FactCard } from "../cards/fact-card.ts";
import { PRODUCT_FACT_SUBJECT_TYPE, productFactOf, sameProductFact } from "../clashes/product-facts.ts";
import { specQuantities } from "../clashes/quantities.ts";
import type { Knowledge } from "../create-knowledge.ts";
import { currentFingerprint, factKeys } from "../fingerprints/fingerprint.ts";
import { productSubjectKey } from "./extraction/facts.ts";
import { brandWords, GENERAL_PRODUCT, parseProductName } from "./product-names.ts";
import { structuredText, wordingKey } from "./wording.ts";

export interface TidyResult {
  merged: number;
  renamed: number;
  /** Notes of contradictions that were none. */
  cleared: number;
  conflicts: number;
  /** Of `conflicts`, those that showed only once the names agreed. */
  found: number;
  products: string[];
}

/** Gives each product one name, merges the cards that then say the same, and compares them anew. It deletes nothing. */
export async function tidyKnowledge(knowledge: Knowledge, by: string, brand: string): Promise<TidyResult> {
  const live = () =>
    knowledge.store.listUnchecked({ subject_type: PRODUCT_FACT_SUBJECT_TYPE, status: ["proposed", "active"] });
  const cards = live();
  // Has to be taken before the first rename, because patching a card makes the store compare it
  // anew and so can change its conflicts.
  const before = conflictPairs(cards);
  const names = canonicalNames(cards.map(productOf), brand);
  const counts = { renamed: 0, merged: 0 };

  for (const [name, group] of Map.groupBy(cards, (card) => names.get(productOf(card)) ?? GENERAL_PRODUCT)) {
    // Renaming and merging one product stand or fall together, while the products before it stay
    // done if a later one fails.
    knowledge.db.transaction(() => {
      // They are read again, since others have had their turn in between.
      const current = group.flatMap(({ id }) => knowledge.store.getUnchecked(id) ?? []);
      // Counted on the cards as just read, before they are renamed. A card that is gone by now
      // drops out of `current` and isn't counted.
      counts.renamed += current.filter((card) => productOf(card) !== name).length;
      const renamed = current.map((card) => rename(knowledge, card, name));
      counts.merged += mergeRepeats(knowledge, renamed, by);
    });
    // Lets other waiting work run between two products, outside of any transaction.
    await setImmediate();
  }

  const tidied = live();
  const [after, liveIds] = [conflictPairs(tidied), new Set(tidied.map(({ id }) => id))];
  // A pair counts as cleared only if both cards are still live. If "a b" is gone because b was
  // merged away, no false alarm was cleared.
  const cleared = [...before.difference(after)].filter((pair) => pair.split(" ").every((id) => liveIds.has(id))).length;
  const products = [...new Set(tidied.map(productOf))].filter((name) => name !== GENERAL_PRODUCT);
  return { ...counts, cleared, conflicts: after.size, found: after.difference(before).size, products };
}

export function tidySummary({ merged, renamed, cleared, conflicts, found }: TidyResult, lead = "整理好了："): string {
  const late = found > 0 ? `（其中 ${found} 处是名字归一后才认出来的）` : "";
  const left = conflicts > 0 ? `；还剩 ${conflicts} 处数值 / 说法真对不上${late}` : "";
  return `${lead}合并了 ${merged} 条、产品名归一 ${renamed} 条、清掉误报 ${cleared} 处${left}。`;
}

/** A model code stays in the name where it tells two products of one main name apart. */
function canonicalNames(products: readonly string[], brand: string): Map<string, string> {
  const brands = brandWords(products, brand);
  const parsed = [...new Set(products)].map((raw) => ({ raw, ...parseProductName(raw, brands) }));
  const families = [...Map.groupBy(parsed, ({ main }) => wordingKey(main)).values()];
  return new Map(
    families.flatMap((family) => {
      // The first spelling met names the family. "Lamp (x1)", "Lamp (X2)" and "Lamp" have two
      // codes and become "Lamp (X1)", "Lamp (X2)" and "Lamp". Without the second, one code is
      // left, it tells nothing apart, and both become "Lamp". Generic names have an empty main
      // name and fall to the general product.
      const main = family[0]?.main || GENERAL_PRODUCT;
      const codes = new Set(family.flatMap(({ code }) => code?.toUpperCase() ?? []));
      return family.map(({ raw, code }) => [raw, code && codes.size > 1 ? `${main} (${code.toUpperCase()})` : main]);
    }),
  );
}

/** The old name stays as an alias, by which it is still found. The store compares a patched card anew. */
function rename({ store }: Knowledge, card: FactCard, product: string): FactCard {
  const old = productOf(card);
  // The subject is patched with itself only to have the card compared again, since its conflict
  // may rest on the old name of another card.
  if (old === product) return card.conflicts?.length ? store.patch(card.id, { subject: card.subject }) : card;
  return store.patch(card.id, {
    subject: { ...card.subject, id: product, key: productSubjectKey(product, productFactOf(card).topic) },
    structured: { ...card.structured, product, product_aliases: [...new Set([...namesOf(card).slice(1), old])] },
  });
}

/** Among those in force. The fullest wording stays, and gets the sources of the others. */
function mergeRepeats({ store }: Knowledge, cards: readonly FactCard[], by: string): number {
  const names = [...new Set(cards.flatMap(namesOf))];
  // Longest first, so the first card of a set of repeats to be met below is the one that is kept.
  const inForce = cards.filter(isPlainlyInForce).sort((a, b) => b.statement.length - a.statement.length);
  const alike = Map.groupBy(inForce, (card) => {
    const { market, status } = productFactOf(card);
    const figures = specQuantities(card.statement).map(({ unit, value }) => `${unit}:${value}`);
    const hardFacts = [...new Set([...figures, ...factKeys(currentFingerprint(card))])].sort();
    // Counts the words of denial, so that "防水" (0) and "不防水" (1) get different keys and are never
    // merged.
    const denials = card.statement.match(/[不没无非未]|\b(?:not?|never|without|cannot)\b|n't/gi)?.length ?? 0;
    // Only cards that agree in all of this are compared at all. The hard facts are sorted and
    // without repeats, so their order in the sentence doesn't matter.
    return JSON.stringify([market, status, hardFacts, denials, card.domain, card.sensitivity, card.scope, card.valid]);
  });
  let merged = 0;
  for (const group of alike.values()) {
    const kept: FactCard[] = [];
    for (const card of group) {
      const keeper = kept.find((other) => sameProductFact(productFactOf(other), productFactOf(card), names));
      if (!keeper) {
        kept.push(card);
        continue;
      }
      const media = [...new Set([...(keeper.media ?? []), ...(card.media ?? [])])];
      const provenance = [...keeper.provenance, ...card.provenance];
      // The patched card takes the place of the old one in `kept`. Otherwise a third repeat would
      // add its sources to the keeper's first state and overwrite those of the second.
      kept[kept.indexOf(keeper)] = store.patch(keeper.id, { provenance, ...(media.length > 0 && { media }) });
      store.retire(card.id, by);
      merged += 1;
    }
  }
  return merged;
}

function isPlainlyInForce({ status, layer, disabled_at, verification_state = "fresh" }: FactCard): boolean {
  // A card without a verification state counts as fresh. Proposed cards are renamed, but they are
  // neither merged nor kept as keepers.
  return status === "active" && layer === "fact" && disabled_at === undefined && verification_state === "fresh";
}

function conflictPairs(cards: readonly FactCard[]): Set<string> {
  // The two ids are sorted, so a conflict noted on both cards gives one pair.
  return new Set(cards.flatMap(({ id, conflicts = [] }) => conflicts.map((note) => [id, note.with].sort().join(" "))));
}

function productOf(card: FactCard): string {
  // The structured name comes first, then the id of the subject. A card with neither belongs to
  // the general product.
  return structuredText(card, "product") ?? card.subject.id ?? GENERAL_PRODUCT;
}

/** Its product's name, and then the aliases. */
function namesOf(card: FactCard): string[] {
  const aliases = card.structured?.product_aliases;
  return [productOf(card), ...(Array.isArray(aliases) ? aliases.filter((alias) => typeof alias === "string") : [])];
}
