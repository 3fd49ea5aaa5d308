import type { JsonObject } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import { jsonObjectInAnswer } from "@plenvaro/contracts/text";
import { computeTranslationContentHash, originalSlotsOf, validSlots, type SlotMap } from "@plenvaro/deck/cards";
import { detectSlotsSourceLang, slotsIfAny } from "./cache-entry.ts";
import { slotMembersOf } from "./prompts.ts";

// A model that writes a draft can give its Chinese along with it, which spares the call that would translate it.

/** A block that was cut off runs to the end: its Chinese must not leave with the draft. */
const ZH_SLOTS_TAG_RE = /<zh_slots>([\s\S]*?)(?:<\/zh_slots>|$)/gi;

/** A line for a drafting prompt. */
export const ZH_SLOTS_REQUEST =
  '稿子不是中文时，在正文后面另起一行附上中文对照：<zh_slots>{"title":"标题的中文","draft_body":"正文的中文"}</zh_slots>';

export interface CoGeneration {
  zhSlots: SlotMap | undefined;
  /** The one that the card has once this payload is stored. */
  revision: number;
  now: string;
  sourceLang?: string;
}

export function extractEmbeddedZhSlots(text: string): { cleanText: string; zhSlots?: SlotMap } {
  const blocks = [...text.matchAll(ZH_SLOTS_TAG_RE)];
  if (blocks.length === 0) return { cleanText: text };
  const slots = blocks.flatMap(([, inner = ""]) => Object.entries(parseZhSlotsRecord(jsonObjectInAnswer(inner)) ?? {}));
  const rest = text.replace(ZH_SLOTS_TAG_RE, "");
  return { cleanText: rest.replace(/\n{3,}/g, "\n\n").trim(), zhSlots: slotsIfAny(Object.fromEntries(slots)) };
}

/** A mail's `subject` and `body` stand in for the slots that a model didn't name. */
export function parseZhSlotsRecord(value: unknown): SlotMap | undefined {
  const record = membersOf(value);
  const [title, draft_body] = [record.subject, record.body].map((text) => textOf(text)?.replace(/\r\n?/g, "\n"));
  return slotsIfAny({ title, draft_body, ...validSlots(slotMembersOf(record)) });
}

export function attachCoGeneratedZhToPayload(payload: JsonObject, params: CoGeneration): JsonObject {
  const built = buildCoGeneratedTranslation(originalSlotsOf(payload), params);
  return built ? { ...payload, _translations: { ...membersOf(payload._translations), ...built } } : payload;
}

function buildCoGeneratedTranslation(source: SlotMap, params: CoGeneration): { zh: JsonObject } | undefined {
  const { revision, now, sourceLang: source_lang = detectSlotsSourceLang(source) } = params;
  const slots = slotsIfAny(params.zhSlots);
  if (!slots || !slotsIfAny(source) || source_lang === "zh") return undefined;
  const content_hash = computeTranslationContentHash(source);
  return {
    zh: { target_lang: "zh", source_lang, content_hash, revision, source: "co_generated", updated_at: now, slots },
  };
}
