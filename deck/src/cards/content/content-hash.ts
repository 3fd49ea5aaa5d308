import { sha256Hex } from "./sha256.ts";
import { type SlotMap, validSlots } from "./slots.ts";

/** The key of a cached translation. Line endings, surrounding blanks and the order of the slots don't change it. */
export function computeTranslationContentHash(slots: SlotMap): string {
  const pairs = Object.entries(validSlots(slots))
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([name, text]) => [name, text.replace(/\r\n?/g, "\n").trim()]);
  return sha256Hex(JSON.stringify(pairs));
}
