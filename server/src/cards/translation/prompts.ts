/*
 * Builds the two messages that ask a model to translate a card's text slots, and reads the slots
 * back out of its answer. Slots travel as JSON under their own names in both directions, which is
 * how a translated text finds its place again.
 */
import type { JsonObject } from "@plenvaro/contracts";
import { jsonObjectInAnswer } from "@plenvaro/contracts/text";
import type { ContentSlot, SlotMap } from "@plenvaro/deck/cards";
import { isJsonObject } from "@quorvane-ai/kiv-util-values";
import { slotsIfAny, type TargetLang } from "./cache-entry.ts";

/**
 * Two tokens are granted for each character of the source, within these bounds: 300 characters get
 * 800, 1,000 get 2,000, and 2,048 or more get 4096.
 */
const OUTPUT_TOKENS = { least: 800, most: 4096 };

export interface TranslatePrompts {
  system: string;
  user: string;
  max_output_tokens: number;
}

export function buildTranslatePrompts(
  source: SlotMap,
  names: readonly ContentSlot[],
  source_lang: string,
  target_lang: TargetLang,
): TranslatePrompts {
  const label = target_lang === "zh" ? "Simplified Chinese (简体中文)" : "English";
  const slots = Object.fromEntries(names.map((name) => [name, source[name]]));
  const length = Object.values(slots).join("").length;
  const system = [
    `You translate business operations approval card slots into ${label}.`,
    'Output strictly valid JSON matching: {"slots": {<same keys as input>}} with no commentary or extra keys.',
    "Translate every provided slot accurately and naturally into the target language.",
    "Preserve all numbers, prices, currencies, SKU codes, order IDs, tracking numbers, URLs, email addresses, @handles, brand names, and markdown formatting/line breaks verbatim.",
    "Never invent facts, omit details, or alter factual claims.",
  ];
  return {
    system: system.join("\n"),
    user: JSON.stringify({ source_lang, target_lang, slots }),
    max_output_tokens: Math.min(Math.max(2 * length, OUTPUT_TOKENS.least), OUTPUT_TOKENS.most),
  };
}

/** Nothing when the answer holds none of the slots that were asked for. */
export function parseTranslatedSlots(answer: string, names: readonly ContentSlot[]): SlotMap | undefined {
  // An answer without readable JSON counts as an empty object. Only the names asked for are copied
  // from it, so extra keys are dropped.
  const given = slotMembersOf(jsonObjectInAnswer(answer) ?? {});
  return slotsIfAny(Object.fromEntries(names.map((name) => [name, given[name]])));
}

/** Models often leave the wrapper out. */
export function slotMembersOf(record: JsonObject): JsonObject {
  // {"slots":{"title":"x"}} and {"title":"x"} therefore give the same result.
  return isJsonObject(record.slots) ? record.slots : record;
}
