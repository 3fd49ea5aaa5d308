/*
 * Compares ranges by key and decides whether one takes in another: a brand covers every range of
 * another kind, an account its own markets.
 */
import { rangeKey, type RangeRef } from "@plenvaro/data/access";

export { rangeKey, type RangeRef };

/** A market's id is that of its account, a colon and the market's own code: "seller-1:US". */
const MARKET_SEPARATOR = ":";

export function distinctRanges(ranges: readonly RangeRef[]): RangeRef[] {
  // A repeated key keeps its first place, and rebuilding drops further fields.
  return [...new Map(ranges.map(({ kind, id }) => [rangeKey({ kind, id }), { kind, id }])).values()];
}

export function rangesWithout(ranges: readonly RangeRef[], left: readonly RangeRef[]): RangeRef[] {
  const keys = new Set(left.map(rangeKey));
  return ranges.filter((range) => !keys.has(rangeKey(range)));
}

export function rangeCoversRef(granted: RangeRef, target: RangeRef): boolean {
  if (granted.kind === target.kind) return granted.id === target.id;
  if (granted.kind === "brand") return true;
  return granted.kind === "account" && target.kind === "market" && accountOfMarket(target.id) === granted.id;
}

function accountOfMarket(id: string): string | undefined {
  // The last colon splits the id: "a:b:US" belongs to "a:b", while "US" and ":US" have no account.
  const end = id.lastIndexOf(MARKET_SEPARATOR);
  return end > 0 ? id.slice(0, end) : undefined;
}
