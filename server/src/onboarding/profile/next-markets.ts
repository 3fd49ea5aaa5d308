import { isDeepStrictEqual } from "node:util";
import { normalizeMarkets } from "@plenvaro/contracts/profiles";
import { present, type Markets, type MarketsSource } from "./records.ts";

export function overridesAPerson(stored: MarketsSource | undefined, next: MarketsSource): boolean {
  return stored?.from === "human" && next.from !== "human";
}

/** The markets once a form is saved. A form that only sends the list back doesn't make it a person's choice. */
export function nextMarkets(previous: Markets | undefined, input: Markets, at: string): Markets {
  const kept = present({ markets: previous?.markets, markets_source: previous?.markets_source });
  if (input.markets === undefined) return kept;
  const markets = normalizeMarkets(input.markets);
  const markets_source = input.markets_source ?? { from: "human", at };
  const isUnchanged = isDeepStrictEqual(markets, kept.markets ?? []);
  return isUnchanged || overridesAPerson(kept.markets_source, markets_source) ? kept : { markets, markets_source };
}
