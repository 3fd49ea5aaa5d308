import type { ProductLineRule, RangeRef } from "@plenvaro/roles";

/** What a company shouldn't have twice. */
export type OrgObject = RangeGroupObject | ProductLineObject | StoreRangeObject;
export type OrgObjectKind = OrgObject["kind"];

interface Named {
  id: string;
  name: string;
  created_by?: string;
  /** How many assignments carry it. */
  holders?: number;
}

export interface RangeGroupObject extends Named {
  kind: "range_group";
  members: readonly RangeRef[];
}

export interface ProductLineObject extends Named {
  kind: "product_line";
  parent: RangeRef;
  rule: ProductLineRule;
}

export type StorePlatform = "amazon" | "shopify" | "other";

/** A shop or platform account. Its `id` is that of the range. */
export interface StoreRangeObject extends Named {
  kind: "store_range";
  platform: StorePlatform;
  external_id: string;
}

export interface OrgMatch {
  verdict: "same" | "similar" | "none";
  /** 1 for "same", the overlap for "similar". */
  similarity: number;
  /** In the words that people read on a card. */
  reasons: readonly string[];
}

/** By code unit, so that no locale changes an order. */
export function compareText(a: string, b: string): number {
  return Number(a > b) - Number(a < b);
}
