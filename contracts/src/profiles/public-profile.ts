import { cutCharacters } from "../text/cut-text.ts";
import { recordOf, singleSpaced, textOf, textsOf } from "../text/lenient.ts";
import { LANGUAGE_NAMES } from "./language-names.ts";
import { canonicalProfileUrl } from "./profile-urls.ts";
import { publicUrlOf } from "./public-contacts.ts";

export const PUBLIC_CATEGORY_MAX = 40;
export const MAX_CATEGORIES = 8;
export const BCP47_RE = /^[a-z]{2,3}(?:-[a-z\d]{2,8})*$/i;

const LONGEST_LANGUAGE_TAG = 20;
const LONGEST_DISPLAY_NAME = 100;
const LONGEST_REGION = 60;

/** What pages and data services write where they know nothing. */
const NO_VALUE = /^(?:unknown|none|null|undefined|n\/a|-+|未知|无|暂无)$/i;
/** Control characters, and the marks that turn the reading direction of whatever is shown after the name. */
const UNPRINTABLE = /(?!\s)[\p{Cc}\u200b\u202a-\u202e\u2066-\u2069]/gu;

/** The facts about a creator that anybody can see, and that may be stored and shared. */
export interface PublicProfile {
  display_name?: string;
  profile_url?: string;
  categories?: string[];
  language?: string;
  region?: string;
}

export interface PublicProfileInput {
  display_name?: unknown;
  url?: unknown;
  /** The platform of the account. */
  channel?: string;
  category?: unknown;
  language?: unknown;
  region?: unknown;
}

export function sanitizePublicProfile(input: PublicProfileInput): PublicProfile {
  const given = recordOf(input);
  const channel = textOf(given.channel);
  const display_name = publicDisplayNameOf(given.display_name);
  const profile_url = publicProfileUrlOf(channel ? canonicalProfileUrl(channel, textOf(given.url)) : given.url);
  const categories = publicCategoriesOf(given.category);
  const language = publicLanguageOf(given.language);
  const region = publicRegionOf(given.region);
  return {
    ...(display_name && { display_name }),
    ...(profile_url && { profile_url }),
    ...(categories && { categories }),
    ...(language && { language }),
    ...(region && { region }),
  };
}

export function publicDisplayNameOf(raw: unknown): string | undefined {
  return cutCharacters(printable(raw), LONGEST_DISPLAY_NAME).trimEnd() || undefined;
}

/** A public URL that names a page on its site: a platform's front page is nobody's profile. */
export function publicProfileUrlOf(raw: unknown): string | undefined {
  const url = publicUrlOf(raw);
  return url && new URL(url).pathname !== "/" ? url : undefined;
}

/** A country code in upper case, or a place as it is written. What holds digits or "@" is an address, not a region. */
export function publicRegionOf(raw: unknown): string | undefined {
  const region = printable(raw);
  if (!region || region.length > LONGEST_REGION || NO_VALUE.test(region) || /[\d@]/.test(region)) return undefined;
  return /^[a-z]{2}$/i.test(region) ? region.toUpperCase() : region;
}

/** The language tag for a language's name or tag. */
export function publicLanguageOf(raw: unknown): string | undefined {
  const text = textOf(raw).trim();
  const named = LANGUAGE_NAMES.get(text.toLowerCase());
  if (named) return named;
  if (text.length > LONGEST_LANGUAGE_TAG || !BCP47_RE.test(text)) return undefined;
  const [language = "", ...subtags] = text.split("-");
  return [language.toLowerCase(), ...subtags.map((tag) => (tag.length === 2 ? tag.toUpperCase() : tag))].join("-");
}

/** The categories of a list, or of one text that enumerates them. */
export function publicCategoriesOf(raw: unknown): string[] | undefined {
  const categories = new Set<string>();
  for (const piece of typeof raw === "string" ? raw.split(/[,，/、;；|]/) : textsOf(raw)) {
    const category = singleSpaced(piece).toLowerCase();
    if (category && category.length <= PUBLIC_CATEGORY_MAX) categories.add(category);
    if (categories.size === MAX_CATEGORIES) break;
  }
  return categories.size > 0 ? [...categories] : undefined;
}

function printable(raw: unknown): string {
  return singleSpaced(textOf(raw).replace(UNPRINTABLE, ""));
}
