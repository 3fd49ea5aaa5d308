import { listOf, numberOf, recordOf, textOf, textsOf } from "../text/lenient.ts";

export const HELP_INDEX_SCHEMA = 1;

/** Stands in until a deployment names its documentation site. The name is reserved, so nobody can answer under it. */
export const HELP_SITE_URL = "https://plenvaro.invalid";

const KINDS = ["guide", "note", "changelog"] as const;
const OPTIONAL_TEXTS = ["updated", "requires", "group", "date", "category"] as const;
const OPTIONAL_LISTS = ["positions", "roles", "aliases", "tags"] as const;

const SLUG = /^[a-z0-9][\w.-]{0,127}$/i;
const LANGUAGE = /^[a-z]{2,3}(?:-[a-z0-9]{2,8})?$/i;
const SHA_256 = /^[0-9a-f]{64}$/i;
const LONGEST_ADDRESS = 2048;

export interface HelpIndexItem {
  kind: (typeof KINDS)[number];
  slug: string;
  lang: string;
  title: string;
  description: string;
  /** The article's page on the site. */
  url: string;
  /** The address of its Markdown text. */
  md: string;
  /** The SHA-256 of that text, in lower case. It names the cached file. */
  hash: string;
  positions?: string[];
  roles?: string[];
  updated?: string;
  /** The lowest app version that can use the article, or `HELP_REQUIRES_NEXT`. */
  requires?: string;
  group?: string;
  order?: number;
  /** Former slugs. */
  aliases?: string[];
  date?: string;
  category?: string;
  tags?: string[];
}

export interface HelpIndex {
  schema: typeof HELP_INDEX_SCHEMA;
  generated_at: string;
  release?: string;
  items: HelpIndexItem[];
}

/** A downloaded or cached index without its bad items, or nothing when it is no index of this schema. */
export function parseHelpIndex(raw: unknown, site: string = HELP_SITE_URL): HelpIndex | undefined {
  const { schema, generated_at, release, items } = recordOf(raw);
  if (schema !== HELP_INDEX_SCHEMA || !Array.isArray(items) || typeof generated_at !== "string") return undefined;
  return {
    schema,
    generated_at,
    ...(textOf(release) && { release: textOf(release) }),
    items: listOf(items).flatMap((item) => parseHelpIndexItem(item, site) ?? []),
  };
}

export function parseHelpIndexItem(raw: unknown, site: string = HELP_SITE_URL): HelpIndexItem | undefined {
  const given = recordOf(raw);
  const kind = KINDS.find((known) => known === given.kind);
  const [slug, lang, hash] = [textOf(given.slug), textOf(given.lang), textOf(given.hash)];
  const title = textOf(given.title).trim();
  if (!kind || !title || !SLUG.test(slug) || !LANGUAGE.test(lang) || !SHA_256.test(hash)) return undefined;
  const url = addressOnSite(textOf(given.url), textOf(site));
  const md = addressOnSite(textOf(given.md), textOf(site));
  if (!url || !md) return undefined;

  const description = textOf(given.description);
  const item: HelpIndexItem = { kind, slug, lang, title, description, url, md, hash: hash.toLowerCase() };
  for (const key of OPTIONAL_TEXTS) if (textOf(given[key])) item[key] = textOf(given[key]);
  for (const key of OPTIONAL_LISTS) if (Array.isArray(given[key])) item[key] = textsOf(given[key]);
  const order = numberOf(given.order);
  return order === undefined ? item : { ...item, order };
}

/** The server fetches these addresses, so an index must not be able to point it at another host. */
function addressOnSite(address: string, site: string): string | undefined {
  if (!address.trim() || address.length > LONGEST_ADDRESS) return undefined;
  const base = URL.parse(site.endsWith("/") ? site : `${site}/`);
  const url = base && URL.parse(address, base);
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) return undefined;
  return url.origin === base.origin ? url.href : undefined;
}
