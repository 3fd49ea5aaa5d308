/*
 * Declares the two settings for fetching model listings and turns them into checked timing values,
 * with defaults for those not given. A bad value throws an error that names the owner and the
 * setting.
 */
import { MAX_TIMER_DELAY_MS } from "@quorvane-ai/kiv-util-timeout";
import { isCount } from "@quorvane-ai/kiv-util-values";
import { Schema } from "@quorvane-ai/plaxen";

const DEFAULT_MODELS_TIMEOUT_MS = 10_000;
const DEFAULT_MODELS_MAX_AGE_MS = 10 * 60_000;

export const listingFields = {
  modelsTimeoutMs: Schema.number().description("How long to wait for the list of models."),
  modelsMaxAgeMs: Schema.number().description("How long a list of models is good."),
};

export interface ListingTiming {
  readonly timeoutMs: number;
  readonly maxAgeMs: number;
}

/** `owner` names the provider in messages. */
export function resolveListingTiming(
  options: { readonly modelsTimeoutMs?: number | null; readonly modelsMaxAgeMs?: number | null },
  owner: string,
): ListingTiming {
  // `??` replaces null and undefined but keeps 0. A timeout of 0 is therefore refused below, while
  // a maximum age of 0 is allowed.
  const timeoutMs = options.modelsTimeoutMs ?? DEFAULT_MODELS_TIMEOUT_MS;
  const maxAgeMs = options.modelsMaxAgeMs ?? DEFAULT_MODELS_MAX_AGE_MS;
  // The finite check is needed for NaN, which would pass both comparisons. The upper bound keeps
  // the delay within what a timer can take.
  if (!Number.isFinite(timeoutMs) || timeoutMs <= 0 || timeoutMs > MAX_TIMER_DELAY_MS) {
    throw new Error(`${owner}: modelsTimeoutMs must be a positive finite number no greater than ${MAX_TIMER_DELAY_MS}`);
  }
  if (!isCount(maxAgeMs)) {
    throw new Error(`${owner}: modelsMaxAgeMs must be a non-negative safe integer`);
  }
  return { timeoutMs, maxAgeMs };
}
