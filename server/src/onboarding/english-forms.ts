/*
 * Gives company facts an English form: a model suggests one, and a person confirms it. Suggestions
 * and confirmed forms are both filed in `profile.locales` under the fact and its source text.
 * Callers that pass only a key go through `standing`, which looks up the present source, so a form
 * is tied to the wording it was made from.
 */
import { ApiError, type EnglishFormInput } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { cutCharacters, hasCjk } from "@plenvaro/contracts/text";
import type { Brand } from "../assembly/brand.ts";
import { models } from "../models/feature.ts";
import { extractionMeta } from "./extraction-meta.ts";
import { TRANSLATED_FACTS, type TranslatedFact } from "./profile/company-locales.ts";
import type { BrandProfile } from "./profile/brand-profile.ts";
import type { CompanyFacts } from "./profile/readers.ts";

/**
 * Only the text sent to the model is cut to this length. The suggestion is still filed under the
 * whole source.
 */
const LONGEST_SOURCE = 500;

const ASKS: Record<TranslatedFact, { thing: string; rule: string }> = {
  postal_address: {
    thing: "postal address",
    rule: "street first, then district, city, province, country; pinyin for place names",
  },
  legal_name: { thing: "legal name", rule: "official English name as it would appear on an invoice" },
};

export interface EnglishFormOperations {
  companyFacts(): CompanyFacts;
  /** A suggestion, which is kept and not yet confirmed. It never fails: without one it gives nothing. */
  translateCompanyFact(actor: Actor, fact: TranslatedFact, source: string): Promise<string | undefined>;
  /** The same for the fact as it stands now. */
  suggestEnglish(actor: Actor, fact: string): Promise<{ source: string; suggested?: string }>;
  confirmEnglish(actor: Actor, fact: string, input: EnglishFormInput): CompanyFacts;
}

export function englishForms(brand: Brand, profile: BrandProfile): EnglishFormOperations {
  async function askModel(actor: Actor, fact: TranslatedFact, source: string): Promise<string | undefined> {
    const brandModels = await brand.use(models);
    // Without a configured model there is no suggestion, and that isn't an error.
    if (!brandModels.configured()) return undefined;
    const { thing, rule } = ASKS[fact];
    const instruction = `Translate the following company ${thing} into the form used on English-language business mail (${rule}). Reply with the translation only, no quotes, no explanation.`;
    // The call belongs to no run, so its run id is made from the clock's milliseconds in base 36.
    const { text } = await brandModels.gateway().complete({
      messages: [
        { role: "system", content: instruction },
        { role: "user", content: cutCharacters(source, LONGEST_SOURCE) },
      ],
      meta: extractionMeta(brand, actor, `run_company_locale_${Date.parse(brand.clock.now()).toString(36)}`),
    });
    return englishIn(text);
  }

  async function translateCompanyFact(actor: Actor, fact: TranslatedFact, source: string): Promise<string | undefined> {
    try {
      const { suggested } = profile.locales.get(fact, source);
      // A suggestion kept for this same source saves another model call.
      if (suggested) return suggested;
      const english = await askModel(actor, fact, source);
      // An unusable answer isn't kept, so the next request asks the model again.
      if (english) profile.locales.suggest(fact, source, english);
      return english;
    } catch {
      // The gateway has logged its failure, and the person can type the English form.
      return undefined;
    }
  }

  function standing(key: string): { fact: TranslatedFact; source: string } {
    // Searching the list, and not casting, turns a free string into a known fact. An unknown key
    // ends as not_found, and a known fact that is still empty as a conflict.
    const fact = TRANSLATED_FACTS.find((candidate) => candidate === key);
    if (!fact) throw new ApiError("not_found", `这一项没有英文写法：${key}`);
    const source = profile.companyFacts()[fact];
    if (source === undefined) throw new ApiError("conflict", "公司档案里还没填这一项");
    return { fact, source };
  }

  return {
    companyFacts: () => profile.companyFacts(),
    translateCompanyFact,

    async suggestEnglish(actor, key) {
      const { fact, source } = standing(key);
      return { source, suggested: await translateCompanyFact(actor, fact, source) };
    },

    confirmEnglish({ person_id }, key, input) {
      const { fact, source } = standing(key);
      // The person confirms the English of the source they saw. If the fact has changed since, the
      // form would be filed under a text it doesn't translate.
      if (input.source !== source) throw new ApiError("conflict", "这一项刚被改过，看一眼新的再确认");
      if (hasCjk(input.english)) throw new ApiError("invalid_input", "英文写法里不能有中日韩文字");
      profile.locales.confirm(fact, source, input.english);
      const actor = { kind: "person", id: person_id } as const;
      // The event names the fact but doesn't carry its text.
      brand.events.append({ type: "workspace.company_english_confirmed", actor, payload: { fact } });
      return profile.companyFacts();
    },
  };
}

function englishIn(answer: string): string | undefined {
  // Models may quote their reply or add lines after it. Quotes go from both ends of the whole
  // answer, then the first line is taken: "No. 8 Binhe Road" in quotes comes out bare.
  const [firstLine = ""] = answer
    .trim()
    .replace(/^["'`]+|(?<!["'`])["'`]+$/g, "")
    .split("\n");
  const english = firstLine.trim();
  // An empty line, or one that still has CJK characters, is no translation and counts as no
  // answer.
  return english === "" || hasCjk(english) ? undefined : english;
}
