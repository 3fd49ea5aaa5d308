import type { RangeRef } from "@plenvaro/roles";
import { toHalfWidth } from "./names.ts";
import { compareText, type StorePlatform } from "./objects.ts";

/** A shop or platform account. No table holds them: they are derived from where they are used. */
export interface StoreRangeRow {
  range: RangeRef;
  platform: StorePlatform;
  /** Normalised for the platform. */
  external_id: string;
  name: string;
}

export interface StoreRangeSources {
  assignment_ranges: readonly RangeRef[];
  range_groups: readonly { members: readonly RangeRef[] }[];
  product_lines: readonly { parent: RangeRef }[];
  extra?: readonly StoreRangeRow[];
}

const SHOPIFY_SUFFIX = ".myshopify.com";
const AMAZON_LABEL = /^(?:amazon|amz)[:_-]/i;
const AMAZON_SELLER_ID = /^A[0-9A-Z]{11,20}(?:$|[:/])/;
const NO_STORES: ReadonlySet<string> = new Set(["product_line", "department"]);

/** The duplicate check and the join both ask here, so that one shop has one key for both. */
export function deriveStoreRanges(sources: StoreRangeSources): StoreRangeRow[] {
  const ranges = [
    ...sources.assignment_ranges,
    ...sources.range_groups.flatMap(({ members }) => members),
    ...sources.product_lines.map(({ parent }) => parent),
  ];
  const rows = [...ranges.filter(({ kind }) => !NO_STORES.has(kind)).map(rowOf), ...(sources.extra ?? [])];
  const byKey = new Map(rows.map((row) => [storeRangeKey(row), row]));
  return [...byKey.values()].toSorted((a, b) => compareText(a.external_id, b.external_id));
}

function rowOf(range: RangeRef): StoreRangeRow {
  const platform = platformOfRange(range);
  return { range: { ...range }, platform, external_id: normalizeExternalId(platform, range.id), name: range.id };
}

export function storeRangeKey({ platform, external_id }: Pick<StoreRangeRow, "platform" | "external_id">): string {
  return `store_range:${platform}:${normalizeExternalId(platform, external_id)}`;
}

/** A range names no platform, so it is told from the form of the id. */
export function platformOfRange({ id }: Pick<RangeRef, "id">): StorePlatform {
  if (hostOf(id).endsWith(SHOPIFY_SUFFIX)) return "shopify";
  return AMAZON_LABEL.test(id.trim()) || AMAZON_SELLER_ID.test(id.trim()) ? "amazon" : "other";
}

export function normalizeExternalId(platform: StorePlatform, raw: string): string {
  if (platform === "shopify") return normalizeShopifyDomain(raw);
  return platform === "amazon" ? normalizeOther(raw).replace(AMAZON_LABEL, "").toUpperCase() : normalizeOther(raw);
}

/** A bare handle becomes the shop's myshopify domain. */
export function normalizeShopifyDomain(raw: string): string {
  const host = hostOf(raw);
  return host === "" || host.includes(".") ? host : host + SHOPIFY_SUFFIX;
}

export function normalizeOther(raw: string): string {
  return toHalfWidth(raw).trim().toLowerCase();
}

function hostOf(raw: string): string {
  const address = raw
    .trim()
    .toLowerCase()
    .replace(/^[a-z][a-z0-9+.-]*:\/\//, "")
    .replace(/^www\./, "");
  return address.split(/[/?#]/, 1)[0] ?? "";
}
