/*
 * Cleans what is known of a brand and its staffed positions into short, duplicate-free values.
 * Labels go through `sanitizeLabel` with a limit for their kind, and lists share `uniqueNonEmpty`.
 * Positions are merged by id and sorted, so that shuffled input comes out in the same order. The
 * functions build new objects and leave their arguments as they were.
 */
import { sanitizeLabel } from "@plenvaro/contracts/text";
import { ASSISTANT_POSITION_ID, OWNER_POSITION_ID } from "@plenvaro/roles";

const MOST_KEYWORDS = 20;
const LONGEST = { item: 120, name: 80 };
const LONGEST_FACT = { category: 100, subcategory: 100, vertical: 60, price_band: 60, positioning: 160 };

type TextFact = keyof typeof LONGEST_FACT;
type ListFact = "markets" | "sales_channels" | "keywords";

export type BrandSummary = Partial<Record<TextFact, string> & Record<ListFact, string[]>>;
export type BrandFacts = BrandSummary & { storefront_platform?: string };

export interface ActivePosition {
  position_id: string;
  name: string;
  /** Role ids. */
  roles: string[];
}

export interface PlaybookArticle {
  title: string;
  summary?: string;
  /** Whom its author meant it for. */
  positions?: string[];
  roles?: string[];
  tags?: string[];
}

/**
 * Duplicates are dropped after cleaning, so two items that differ only in what `sanitizeLabel`
 * removes become one. An undefined item counts as empty and is left out.
 */
export function uniqueNonEmpty(items: readonly (string | undefined)[] = []): string[] {
  return [...new Set(items.map((item = "") => sanitizeLabel(item, LONGEST.item)))].filter((label) => label !== "");
}

/** One entry for each position that does work, in an order that doesn't depend on the input's. */
export function normalizeActivePositions(positions: readonly ActivePosition[]): ActivePosition[] {
  // Ids are trimmed before grouping, so " a" and "a" become one entry with the roles of both.
  const byId = Map.groupBy(positions, ({ position_id }) => position_id.trim());
  for (const id of ["", ASSISTANT_POSITION_ID, OWNER_POSITION_ID]) byId.delete(id);
  return [...byId]
    .map(([position_id, entries]) => {
      const roles = new Set(entries.flatMap((entry) => entry.roles.map((role) => role.trim())));
      roles.delete("");
      const name = sanitizeLabel(entries[0]?.name ?? "", LONGEST.name) || position_id;
      return { position_id, name, roles: [...roles].sort() };
    })
    .sort((a, b) => a.position_id.localeCompare(b.position_id));
}

export function sanitizeBrandSummary(brand: BrandFacts): BrandSummary {
  const summary: BrandSummary = {};
  for (const [fact, longest] of Object.entries(LONGEST_FACT) as [TextFact, number][]) {
    if (brand[fact]) summary[fact] = sanitizeLabel(brand[fact], longest);
  }
  // The storefront platform has no field in the summary: it joins the sales channels, and is
  // dropped there if already listed.
  const channels = uniqueNonEmpty([...(brand.sales_channels ?? []), brand.storefront_platform]);
  if (brand.markets?.length) summary.markets = uniqueNonEmpty(brand.markets);
  if (channels.length > 0) summary.sales_channels = channels;
  if (brand.keywords?.length) summary.keywords = uniqueNonEmpty(brand.keywords).slice(0, MOST_KEYWORDS);
  return summary;
}
