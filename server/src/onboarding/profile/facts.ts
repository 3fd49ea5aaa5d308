import { present } from "./records.ts";

/** What a brand says of itself. */
export const BRAND_FACT_KEYS = [
  "one_liner",
  "website",
  "support_email",
  "support_phone",
  "company_country",
  "email_service",
  "outreach_signature",
  "currency",
  "category",
] as const;

/** What the intake finds out about it. */
export const BRAND_INSIGHT_FACT_KEYS = [
  "subcategory",
  "positioning",
  "price_band",
  "audience",
  "keywords",
  "competitors",
] as const;

const FACT_KEYS = [...BRAND_FACT_KEYS, ...BRAND_INSIGHT_FACT_KEYS];
const CODE_KEYS: ReadonlySet<string> = new Set(["company_country", "currency"]);

export interface BrandFacts extends Partial<Record<(typeof BRAND_FACT_KEYS)[number], string>> {
  subcategory?: string;
  positioning?: string;
  price_band?: string;
  audience?: { buyers: string; payer?: string; concerns?: string[] };
  keywords?: Record<"brand" | "category" | "scenario", string[]>;
  competitors?: { name: string; reason: string; url?: string; sources?: string[] }[];
  /** The names of the facts that a model suggested and nobody has confirmed. */
  ai_suggested?: string[];
}

/** A fact that is left out stays as it is. Null or a blank text removes it. */
export type FactChanges = { [Key in keyof BrandFacts]?: BrandFacts[Key] | null };

/**
 * Every fact after the changes, a removed one as undefined, so that the answer can be spread over the profile. Giving
 * a fact confirms it, unless the changes themselves list it in `ai_suggested`.
 */
export function mergeFacts(previous: BrandFacts, changes: FactChanges): BrandFacts {
  const isGiven = (key: (typeof FACT_KEYS)[number]) => changes[key] !== undefined;
  const facts = Object.fromEntries(
    FACT_KEYS.map((key) => [key, isGiven(key) ? tidy(key, changes[key]) : previous[key]]),
  ) as BrandFacts;
  const isSuggested = (key: (typeof FACT_KEYS)[number]) =>
    (isGiven(key) ? changes : previous).ai_suggested?.includes(key) === true;
  const suggested = FACT_KEYS.filter((key) => facts[key] !== undefined && isSuggested(key));
  return { ...facts, ai_suggested: suggested.length > 0 ? suggested : undefined };
}

/** The facts alone, out of a whole profile. */
export function factsOf(profile: BrandFacts): BrandFacts {
  return present(mergeFacts(profile, {}));
}

/** With or without its "https://". */
export function isWebAddress(value: string): boolean {
  const url = URL.parse(value.includes("://") ? value : `https://${value}`);
  return url !== null && /^https?:$/.test(url.protocol) && url.hostname.includes(".") && !url.username;
}

function tidy<Value>(key: string, value: Value | null): Value | string | undefined {
  if (typeof value !== "string") return value ?? undefined;
  return (CODE_KEYS.has(key) ? value.toUpperCase() : value).trim() || undefined;
}
