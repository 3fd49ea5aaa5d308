import type { MarketEvidence, Markets } from "../profile/records.ts";

/** The markets as the intake of a brand found them. */
export interface MarketsCell {
  value: string[];
  /** A person changed them. */
  edited?: boolean;
  evidence: MarketEvidence[];
}

/** Only an Amazon address tells a market by its host name. */
const HOST_LOCATOR = "url:host";

export function marketsFromIntake(cell: MarketsCell | undefined, at: string): Markets {
  if (cell?.edited) return { markets: cell.value, markets_source: { from: "human", at } };
  if (!cell || cell.value.length === 0) return {};
  const evidence = cell.evidence.map(({ url, locator, quote }) => ({ url, locator, ...(quote && { quote }) }));
  const from = evidence.every(({ locator }) => locator === HOST_LOCATOR) ? "amazon" : "site";
  return { markets: cell.value, markets_source: { from, evidence, at } };
}
