import type { JsonObject } from "@plenvaro/contracts";
import type { FactProposal } from "../cards/fact-card.ts";
import { PRODUCT_FACT_SUBJECT_TYPE, productFactClash, productFactOf } from "./product-facts.ts";

type Compared = Pick<FactProposal, "subject" | "statement" | "structured">;

/** They say where a card came from and how it is found, not what it states. */
const BOOKKEEPING_KEYS: ReadonlySet<string> = new Set([
  "job_id",
  "locator",
  "source_title",
  "pack_slug",
  "file_key",
  "gap_id",
  "supersedes",
  "question",
  "category",
  "terms",
  "product_aliases",
]);

/** The first key on which the two differ, with both values as JSON. */
export function structuredConflict(
  a: JsonObject | undefined,
  b: JsonObject | undefined,
): { key: string; a: string; b: string } | undefined {
  if (!a || !b) return undefined;
  return Object.keys(a)
    .filter((key) => Object.hasOwn(b, key) && !BOOKKEEPING_KEYS.has(key))
    .map((key) => ({ key, a: JSON.stringify(a[key]), b: JSON.stringify(b[key]) }))
    .find((values) => values.a !== values.b);
}

/** A card with nothing but bookkeeping, such as a pack's entry, has no value and no topic on which to differ. */
export function canConflict({ structured = {} }: Compared): boolean {
  return Object.keys(structured).some((key) => !BOOKKEEPING_KEYS.has(key));
}

export function cardConflictNote(a: Compared, b: Compared): string | undefined {
  if (a.subject.type === PRODUCT_FACT_SUBJECT_TYPE && b.subject.type === PRODUCT_FACT_SUBJECT_TYPE) {
    return productFactClash(productFactOf(a), productFactOf(b));
  }
  const conflict = structuredConflict(a.structured, b.structured);
  return conflict && `${conflict.key}: ${conflict.a} vs ${conflict.b}`;
}
