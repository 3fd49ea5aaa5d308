/*
 * Puts together the original, Chinese and English wording of an approval item. `contentVariantsOf`
 * takes the original slots from the payload, then lets in a cached translation from
 * `_translations` if `currentTranslation` finds that it belongs to this revision and this text.
 */
import type { ApprovalItem } from "@plenvaro/contracts";
import { recordOf } from "@plenvaro/contracts/lenient";
import { computeTranslationContentHash } from "./content-hash.ts";
import { type ContentVariants, joinSlotMapText, originalSlotsOf, type SlotMap, validSlots } from "./slots.ts";

export function contentVariantsOf(item: Pick<ApprovalItem, "payload" | "revision" | "summary">): ContentVariants {
  const slots = originalSlotsOf(item.payload);
  const original = joinSlotMapText(slots);
  // With no original text there is nothing to check a translation against, so the cache isn't
  // consulted.
  if (original === undefined) return { slots: {}, zh_summary: item.summary };
  const cached = recordOf(recordOf(item.payload)._translations);
  const zh = currentTranslation(cached.zh, item.revision, slots);
  const en = currentTranslation(cached.en, item.revision, slots);
  return {
    original,
    slots: { original: slots, ...(zh && { zh }), ...(en && { en }) },
    zh_summary: zh?.summary ?? item.summary,
  };
}

/** A translation of an earlier text is never shown: the person would approve words that they haven't read. */
function currentTranslation(cached: unknown, revision: number, original: SlotMap): SlotMap | undefined {
  const entry = recordOf(cached);
  // Both must match: the hash catches a text that changed while the revision number stayed the
  // same.
  if (entry.revision !== revision || entry.content_hash !== computeTranslationContentHash(original)) return undefined;
  const slots = validSlots(entry.slots);
  // A translation of nothing but blanks counts as none.
  return Object.keys(slots).length > 0 ? slots : undefined;
}
