import type { ModelRef } from "./call.ts";

/** For a million tokens, in the workspace's base cost unit. */
export interface ModelPrice {
  in: number;
  out: number;
  cached: number;
}

/** Caps in the base cost unit. Days and months are those of UTC. */
export interface BudgetPolicy {
  per_run?: number;
  per_day?: number;
  per_month?: number;
}

/** After so many failures in a row, a source rests for `ms`. */
export interface CooldownRule {
  failures: number;
  ms: number;
}

export interface SourceFallback {
  /** The source of the product's cloud credits. */
  to?: ModelRef;
  /** The user's own sources, in the order that they gave them. */
  own?: ModelRef[];
  /** Whether cloud credits may stand in. */
  enabled: boolean;
  cooldown?: CooldownRule;
  /** Ids of the sources that the user signs in to. */
  relogin?: string[];
  /** Ids of the sources with the user's own key. */
  keys?: string[];
  /** Display labels by source id. */
  labels?: Record<string, string>;
}

export interface GatewayPolicy {
  default: ModelRef;
  by_purpose?: Record<string, ModelRef>;
  /** By price key. A model without a price costs nothing. */
  prices: Record<string, ModelPrice>;
  budget?: BudgetPolicy;
  source_fallback?: SourceFallback;
  estimate?: { chars_per_token?: number; expected_output_tokens?: number };
}

/** A member of a table in the policy. Its keys come from settings and callers, so "constructor" must find nothing. */
export function entryOf<T>(table: Record<string, T> | undefined, key: string): T | undefined {
  return table && Object.hasOwn(table, key) ? table[key] : undefined;
}
