/*
 * Chooses the company facts that fit a text's language, and finds Chinese facts that ended up in a
 * text of another language. The first works on trimmed values and swaps in the "_en" forms; the
 * second compares the raw facts with a finished body, both folded alike.
 */
import { singleSpaced } from "@plenvaro/contracts/lenient";
import { TRANSLATED_FACTS, type TranslatedFact } from "../../onboarding/index.ts";
import type { CompanyFacts } from "../../onboarding/profile/readers.ts";
import { formatPhoneIntl } from "./phone-numbers.ts";

type FactKey = TranslatedFact | "support_phone" | "support_email" | "website";

const FACT_KEYS: readonly FactKey[] = [...TRANSLATED_FACTS, "support_phone", "support_email", "website"];
const CHINESE = /^(?:zh|cmn|yue|chinese|中文)/i;
const IDEOGRAPH = /[\u3400-\u9fff\uf900-\ufaff]/;
/**
 * The g flag makes match() give every run. IDEOGRAPH goes without it, because test() on a global
 * pattern would remember its position between calls.
 */
const IDEOGRAPHS = /[\u3400-\u9fff\uf900-\ufaff]{4,}/g;
const TELLING_CHARS = 4;

/** The company's facts as a text in this language may give them. Those without an English form are left out. */
export function localizeCompanyFacts(
  raw: CompanyFacts,
  lang: string,
): { facts: Partial<Record<FactKey, string>>; missing_en: TranslatedFact[] } {
  const facts: Partial<Record<FactKey, string>> = {};
  const missing_en: TranslatedFact[] = [];
  for (const key of FACT_KEYS) {
    const value = raw[key]?.trim();
    if (value) facts[key] = key === "support_phone" ? formatPhoneIntl(value, raw.country) : value;
  }
  if (CHINESE.test(lang)) return { facts, missing_en };
  for (const key of TRANSLATED_FACTS) {
    // A fact without ideographs serves any language as it stands and needs no "_en" form.
    if (!IDEOGRAPH.test(facts[key] ?? "")) continue;
    const english = raw[`${key}_en`]?.trim();
    // An English form that still has ideographs in it counts as missing.
    if (english && !IDEOGRAPH.test(english)) facts[key] = english;
    else {
      delete facts[key];
      missing_en.push(key);
    }
  }
  return { facts, missing_en };
}

/** The facts whose Chinese form stands in a text of another language, whole or by a telling piece. */
export function leakedLocalFacts(body: string, raw: CompanyFacts, lang: string): TranslatedFact[] {
  if (CHINESE.test(lang)) return [];
  const text = folded(body);
  return TRANSLATED_FACTS.filter((key) => {
    const value = folded(raw[key] ?? "");
    // The ideograph test also keeps out empty values, which any text would include.
    return IDEOGRAPH.test(value) && (text.includes(value) || piecesOf(value).some((piece) => text.includes(piece)));
  });
}

function piecesOf(value: string): string[] {
  // A run of six characters gives three overlapping pieces of four. With no run that long there
  // are no pieces, and only the whole value can match.
  return (value.match(IDEOGRAPHS) ?? []).flatMap((run) =>
    Array.from({ length: run.length - TELLING_CHARS + 1 }, (_, index) => run.slice(index, index + TELLING_CHARS)),
  );
}

function folded(text: string): string {
  // Full-width letters, case and spaces make no difference: "ＡＢ 路" becomes "ab路".
  return singleSpaced(text.normalize("NFKC")).toLowerCase().replaceAll(" ", "");
}
