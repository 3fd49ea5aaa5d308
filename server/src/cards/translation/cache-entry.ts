import type { CardTranslation } from "@plenvaro/api/routes/cards/lifecycle";
import type { JsonValue } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import { detectTextLang, validSlots, type SlotMap } from "@plenvaro/deck/cards";

export type TargetLang = CardTranslation["target_lang"];

/** A language code, or "und". What the payload says of itself counts only where its text doesn't tell. */
export function detectSlotsSourceLang(slots: SlotMap, payload?: JsonValue): string {
  const detected = detectTextLang(Object.values(validSlots(slots)).join("\n\n"));
  return detected === "und" ? textOf(membersOf(payload).source_lang)?.trim().toLowerCase() || "und" : detected;
}

/** One that was made for an earlier revision or text is never served: the person would approve unread words. */
export function readValidCacheEntry(
  payload: JsonValue,
  target_lang: TargetLang,
  revision: number,
  content_hash: string,
  now: string,
): CardTranslation | undefined {
  const entry = membersOf(membersOf(membersOf(payload)._translations)[target_lang]);
  const slots = slotsIfAny(entry.slots);
  const isCurrent = entry.revision === revision && entry.content_hash === content_hash;
  if (!slots || !isCurrent || (entry.target_lang ?? target_lang) !== target_lang) return undefined;
  return {
    target_lang,
    source_lang: textOf(entry.source_lang) || "und",
    content_hash,
    revision,
    source: entry.source === "co_generated" ? entry.source : "cached_translate",
    updated_at: textOf(entry.updated_at) ?? now,
    slots,
  };
}

export function slotsIfAny(value: unknown): SlotMap | undefined {
  const slots = validSlots(value);
  return Object.keys(slots).length > 0 ? slots : undefined;
}
