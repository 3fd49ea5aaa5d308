/*
 * Decides whether a product falls under a product line's rule. rangeTargetOfProduct reduces a
 * platform's raw record to a ProductTarget, and productLineMatches holds that target against the
 * rule. shopifyLineQuery takes the other direction and writes a Shopify rule as a search string.
 * Nothing is kept between calls.
 */
import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import type { RangeRef } from "./range.ts";

/** Which products belong to a product line. A product needs to meet only one of a rule's conditions. */
export type ProductLineRule =
  | { platform: "manual"; product_ids: string[] }
  | { platform: "amazon"; asins?: string[]; sku_prefixes?: string[]; brand?: string }
  | { platform: "shopify"; collection_ids?: string[]; tags?: string[]; vendors?: string[]; product_types?: string[] };

/** A product, as a rule sees it. */
export interface ProductTarget {
  platform: ProductLineRule["platform"];
  product_ids: string[];
  asins?: string[];
  skus?: string[];
  attributes?: { tags?: string[]; vendor?: string; product_type?: string; brand?: string; collection_ids?: string[] };
  /** The store, account or market that it is in. */
  parent?: RangeRef;
}

const PRODUCT_TYPES = new Set(["product", "variant", "listing"]);

export function productLineMatches(rule: ProductLineRule, target: ProductTarget): boolean {
  const { collection_ids, tags, vendor, product_type, brand } = target.attributes ?? {};
  if (rule.platform === "manual") return overlap(rule.product_ids, target.product_ids);
  if (rule.platform === "amazon") {
    const { sku_prefixes } = rule;
    if (overlap(rule.asins, target.asins)) return true;
    if (sku_prefixes && target.skus) {
      // An empty prefix is passed over, because every string starts with it and the rule would
      // then take in every SKU.
      return target.skus.some((sku) => sku_prefixes.some((prefix) => prefix !== "" && sku.startsWith(prefix)));
    }
    // Without the first check, a rule that has no brand would match a product that has none.
    return rule.brand !== undefined && rule.brand === brand;
  }
  return (
    overlap(rule.collection_ids, collection_ids) ||
    overlap(rule.tags, tags) ||
    overlap(rule.vendors, [vendor]) ||
    overlap(rule.product_types, [product_type])
  );
}

/**
 * A missing list on either side counts as empty and matches nothing. An undefined in present, as
 * from [vendor] without a vendor, can't equal a wanted string.
 */
function overlap(wanted: readonly string[] = [], present: readonly (string | undefined)[] = []): boolean {
  return wanted.some((value) => present.includes(value));
}

/** The product search that selects a line's products in a Shopify store. */
export function shopifyLineQuery(rule: ProductLineRule): string | undefined {
  if (rule.platform !== "shopify") return undefined;
  const fields = {
    collection_id: rule.collection_ids,
    tag: rule.tags,
    vendor: rule.vendors,
    product_type: rule.product_types,
  };
  // Fields without values add no clause. Tags a and b with vendor c give (tag:"a" OR tag:"b") OR
  // (vendor:"c"), and a rule with no values at all ends as undefined, not as an empty query.
  const clauses = Object.entries(fields).flatMap(([field, values = []]) =>
    values.length > 0 ? `(${values.map((value) => `${field}:${quoted(value)}`).join(" OR ")})` : [],
  );
  return clauses.length > 0 ? clauses.join(" OR ") : undefined;
}

function quoted(value: string): string {
  // Escapes quotes and backslashes, so that a value can't end its own quoted term early: 5" disc
  // becomes "5\" disc".
  return `"${value.replace(/["\\]/g, "\\$&")}"`;
}

/** Nothing for an object that is no product. `record` is the product as its platform gave it. */
export function rangeTargetOfProduct(
  { type, id }: { type: string; id: string },
  record: unknown,
  parent?: RangeRef,
): ProductTarget | undefined {
  if (!PRODUCT_TYPES.has(type)) return undefined;
  const fields = isRecord(record) ? record : {};
  const asin = textOf(fields.asin);
  const sku = textOf(fields.sku);
  // Where a field has two spellings, the first usable one wins. An empty product_type falls
  // through to productType, but an empty collection_ids array is kept and hides collections.
  const attributes = {
    tags: textsOf(fields.tags),
    vendor: textOf(fields.vendor),
    product_type: textOf(fields.product_type) ?? textOf(fields.productType),
    brand: textOf(fields.brand),
    collection_ids: textsOf(fields.collection_ids) ?? textsOf(fields.collections),
  };
  // The asin alone decides the platform, so a record without one, even an unreadable record,
  // counts as shopify. Absent attributes are left out instead of being set to undefined.
  return {
    platform: asin === undefined ? "shopify" : "amazon",
    product_ids: [id],
    ...(asin !== undefined && { asins: [asin] }),
    ...(sku !== undefined && { skus: [sku] }),
    attributes: Object.fromEntries(Object.entries(attributes).filter(([, value]) => value !== undefined)),
    ...(parent && { parent }),
  };
}

function textOf(value: unknown): string | undefined {
  return typeof value === "string" && value !== "" ? value : undefined;
}

function textsOf(value: unknown): string[] | undefined {
  return Array.isArray(value) ? value.filter((member) => typeof member === "string") : undefined;
}
