/*
 * Breaks a product line's rule into named fields, and compares, prints and joins rules. `fieldsOf`
 * is the one list of what each platform can select by; `ruleCriteria` and `ruleText` both read it,
 * so a field added there reaches both. `unionRule` names its fields itself and needs the same
 * addition. The functions share no state and leave their arguments unchanged.
 */
import type { ProductLineRule } from "@plenvaro/roles";

type Values = readonly string[] | undefined;

interface Field {
  name: string;
  label: string;
  values: Values;
}

function fieldsOf(rule: ProductLineRule): Field[] {
  switch (rule.platform) {
    case "manual":
      return [{ name: "product_id", label: "商品", values: rule.product_ids }];
    case "amazon":
      return [
        { name: "asin", label: "ASIN", values: rule.asins },
        { name: "sku_prefix", label: "SKU 前缀", values: rule.sku_prefixes },
        { name: "brand", label: "品牌", values: rule.brand ? [rule.brand] : undefined },
      ];
    case "shopify":
      return [
        { name: "collection_id", label: "集合", values: rule.collection_ids },
        { name: "tag", label: "标签", values: rule.tags },
        { name: "vendor", label: "供应商", values: rule.vendors },
        { name: "product_type", label: "商品类型", values: rule.product_types },
      ];
  }
}

/** One "field=value" for each value, sorted: two rules select alike when these are equal. */
export function ruleCriteria(rule: ProductLineRule): string[] {
  // Blank values become `[]`, which `flatMap` drops: tags "B", " a " and "" give "tag=b" and
  // "tag=a".
  const criteria = fieldsOf(rule).flatMap(({ name, values = [] }) =>
    values.flatMap((value) => value.trim().toLowerCase() || []).map((value) => `${name}=${value}`),
  );
  return [...new Set(criteria)].toSorted();
}

/** The rule as people read it. */
export function ruleText(rule: ProductLineRule): string {
  // Counts the ids as they stand, so an empty list reads as 0 and never as the fallback for an
  // unfilled rule.
  if (rule.platform === "manual") return `手填 ${rule.product_ids.length} 件商品`;
  const parts = fieldsOf(rule).flatMap(({ label, values }) => (values?.length ? `${label} ${values.join("、")}` : []));
  return parts.join("，") || "还没填判据";
}

/** Selects what either rule does. Where they can't be joined, as across platforms or in the brand, `a` holds. */
export function unionRule(a: ProductLineRule, b: ProductLineRule): ProductLineRule {
  if (a.platform === "manual" && b.platform === "manual") {
    return { platform: "manual", product_ids: union(a.product_ids, b.product_ids) };
  }
  if (a.platform === "amazon" && b.platform === "amazon") {
    // Brands "x" and "y" give "x"; the second counts only where the first rule has none.
    const brand = a.brand ?? b.brand;
    return { platform: "amazon", ...unions(a, b, ["asins", "sku_prefixes"]), ...(brand !== undefined && { brand }) };
  }
  if (a.platform === "shopify" && b.platform === "shopify") {
    return { platform: "shopify", ...unions(a, b, ["collection_ids", "tags", "vendors", "product_types"]) };
  }
  // A copy, so that changing the result can't change `a`.
  return structuredClone(a);
}

function unions<Key extends string>(
  a: Partial<Record<NoInfer<Key>, Values>>,
  b: Partial<Record<NoInfer<Key>, Values>>,
  keys: readonly Key[],
): Partial<Record<Key, string[]>> {
  const joined: Partial<Record<Key, string[]>> = {};
  // A field that neither rule has stays absent and doesn't become an empty list.
  for (const key of keys) if (a[key] || b[key]) joined[key] = union(a[key], b[key]);
  return joined;
}

/**
 * Compares exact strings, unlike `ruleCriteria`: "A" and "a" both stay. The first list's order
 * leads.
 */
function union(a: Values = [], b: Values = []): string[] {
  return [...new Set([...a, ...b])];
}
