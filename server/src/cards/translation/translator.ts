/*
 * Gives the text slots of a card in the language asked for, calling a model only where it must. A
 * request first has to pass the check that the caller may see the card, then looks for a
 * translation kept on the card, and only then starts a model call or joins one under way. A fresh
 * translation is handed back to the card under its revision and language, where the next request
 * looks first.
 */
import { ApiError } from "@plenvaro/api";
import type { CardTranslation, TranslationPort } from "@plenvaro/api/routes/cards/lifecycle";
import type { ApprovalItem } from "@plenvaro/contracts";
import { computeTranslationContentHash, DECK_CONTENT_SLOTS, originalSlotsOf } from "@plenvaro/deck/cards";
import type { Brand } from "../../assembly/brand.ts";
import { models } from "../../models/feature.ts";
import { NO_MODEL_MESSAGE } from "../../models/index.ts";
import { cards } from "../feature.ts";
import { actingFor } from "../index.ts";
import { detectSlotsSourceLang, readValidCacheEntry, type TargetLang } from "./cache-entry.ts";
import { buildTranslatePrompts, parseTranslatedSlots, type TranslatePrompts } from "./prompts.ts";

export async function createTranslator(brand: Brand): Promise<TranslationPort> {
  const [{ rights }, brandModels] = await Promise.all([brand.use(cards), brand.use(models)]);
  /** Two people who open one card share one model call. */
  const underWay = new Map<string, Promise<CardTranslation>>();

  async function ask(person_id: string, card: ApprovalItem, run_id: string, prompts: TranslatePrompts) {
    const complete = brandModels.modelFunction();
    const actor = actingFor(brand, person_id, card.role_id);
    if (!complete || !actor) throw new ApiError("conflict", NO_MODEL_MESSAGE);
    // Only the brand's disposal aborts the call. Several people may be waiting for the same
    // answer, so it isn't tied to any one request.
    const { text } = await complete({
      messages: [
        { role: "system", content: prompts.system },
        { role: "user", content: prompts.user },
      ],
      max_output_tokens: prompts.max_output_tokens,
      temperature: 0.1,
      meta: { ...actor, role_id: card.role_id ?? actor.role_id, run_id, purpose: "extraction" },
      signal: brand.disposal,
    });
    return text;
  }

  async function translateAnew(person_id: string, card: ApprovalItem, target_lang: TargetLang, run_id: string) {
    const { id, revision, payload } = card;
    const original = originalSlotsOf(payload);
    // Takes the slots in the deck's order and leaves out those that the card doesn't have.
    const names = DECK_CONTENT_SLOTS.filter((name) => name in original);
    if (names.length === 0) throw new ApiError("conflict", "这张卡上没有可以翻译的文字");
    const source_lang = detectSlotsSourceLang(original, payload);
    const facts = { target_lang, source_lang, revision, content_hash: computeTranslationContentHash(original) };
    // Each slot is judged by itself, without what the payload claims, so a title in the target
    // language can't hide a body in another. If all of them already match, the original goes back
    // without a model call and isn't stored.
    if (names.every((name) => detectSlotsSourceLang({ [name]: original[name] }) === target_lang)) {
      return { ...facts, source: "original", updated_at: card.updated_at, slots: original } as const;
    }
    const answer = await ask(person_id, card, run_id, buildTranslatePrompts(original, names, source_lang, target_lang));
    const slots = parseTranslatedSlots(answer, names);
    if (!slots) throw new ApiError("conflict", "这次没翻译出来，再试一次");
    const entry = { ...facts, source: "cached_translate", updated_at: brand.clock.now(), slots } as const;
    // Handed over before the promise settles and leaves `underWay`, so a later request needn't
    // fall between the running call and the kept entry.
    brand.cards.cacheTranslation(id, revision, target_lang, entry);
    return entry;
  }

  return {
    async translate(caller, id, target_lang) {
      const card = rights.requireVisible(caller, id);
      // Hashed from the text as it is now: an entry made for other words fails the comparison even
      // if its revision matches.
      const hash = computeTranslationContentHash(originalSlotsOf(card.payload));
      const kept = readValidCacheEntry(card.payload, target_lang, card.revision, hash, brand.clock.now());
      if (kept) return { ...kept, cached: true };
      // The revision is part of the key, so a card that changes during a call gets a call of its
      // own and nobody joins the one for the old text.
      const run_id = `translate_${id}_${card.revision}_${target_lang}`;
      // The entry is removed on failure as well as success. Otherwise one failed call would be
      // handed to everyone who tries again. Those who join share the call made in the first
      // person's name.
      const translating = underWay.getOrInsertComputed(run_id, () =>
        translateAnew(caller.person_id, card, target_lang, run_id).finally(() => underWay.delete(run_id)),
      );
      return { ...(await translating), cached: false };
    },
  };
}
