import { assertTimeoutMs } from "@quorvane-ai/kiv-util-timeout";
import { isCount } from "@quorvane-ai/kiv-util-values";

/** How long to wait between attempts: longer each time, up to a limit. */
export interface Backoff {
  readonly initialDelayMs: number;
  readonly maxDelayMs: number;
  /** The part of a delay, from 0 to 1, that is left to chance, so that many callers don't come back at once. */
  readonly jitterRatio: number;
}

/** Retries whatever failed, for as long as it takes. */
export interface AlwaysRetry extends Backoff {
  readonly mode: "always";
}

export interface BoundedRetry extends Backoff {
  readonly mode: "bounded";
  readonly maxRetries: number;
  /** The failure codes that are worth another attempt. */
  readonly retryableCodes: readonly string[];
}

export type RetryPolicy = AlwaysRetry | BoundedRetry;

export type RetryPolicyConfig = Partial<AlwaysRetry> | Partial<BoundedRetry>;

const DEFAULT_INITIAL_DELAY_MS = 1000;
const DEFAULT_MAX_DELAY_MS = 30_000;
const DEFAULT_JITTER_RATIO = 0.2;
const DEFAULT_MAX_RETRIES = 4;
const DEFAULT_RETRYABLE_CODES = ["RATE_LIMIT", "SERVER", "TIMEOUT", "TRANSPORT"];
const BACKOFF_KEYS = ["initialDelayMs", "maxDelayMs", "jitterRatio"];

/** The policy with its defaults. `path` says in messages where the configuration is. */
export function resolveRetryPolicy(config: RetryPolicyConfig = {}, path: string): RetryPolicy {
  const { mode = "bounded", ...rest } = config;
  if (mode === "always") return Object.freeze({ mode, ...resolveBackoff(rest, path) });
  if (mode !== "bounded") throw new Error(`${path}.mode must be "bounded" or "always"`);

  const {
    maxRetries = DEFAULT_MAX_RETRIES,
    retryableCodes = DEFAULT_RETRYABLE_CODES,
    ...backoff
  } = rest as Partial<BoundedRetry>;
  if (!isCount(maxRetries)) {
    throw new Error(`${path}.maxRetries must be a non-negative integer`);
  }
  if (!Array.isArray(retryableCodes) || !retryableCodes.every((code) => typeof code === "string" && code !== "")) {
    throw new Error(`${path}.retryableCodes must be a list of failure codes`);
  }
  const codes = Object.freeze([...retryableCodes]);
  return Object.freeze({ mode, maxRetries, retryableCodes: codes, ...resolveBackoff(backoff, path) });
}

export function resolveBackoff(config: Partial<Backoff> = {}, path: string): Backoff {
  const unknown = Object.keys(config).find((key) => !BACKOFF_KEYS.includes(key));
  if (unknown !== undefined) throw new Error(`${path}.${unknown} is not a retry option`);
  const {
    initialDelayMs = DEFAULT_INITIAL_DELAY_MS,
    maxDelayMs = DEFAULT_MAX_DELAY_MS,
    jitterRatio = DEFAULT_JITTER_RATIO,
  } = config;
  assertTimeoutMs(initialDelayMs, `${path}.initialDelayMs`);
  assertTimeoutMs(maxDelayMs, `${path}.maxDelayMs`);
  if (initialDelayMs > maxDelayMs) {
    throw new Error(`${path}.initialDelayMs must be less than or equal to maxDelayMs`);
  }
  if (!Number.isFinite(jitterRatio) || jitterRatio < 0 || jitterRatio > 1)
    throw new Error(`${path}.jitterRatio must be between 0 and 1`);
  return Object.freeze({ initialDelayMs, maxDelayMs, jitterRatio });
}

/** Tells policies apart. The order of the codes doesn't matter. */
export function retryPolicyKey(policy: RetryPolicy): string {
  const { mode, initialDelayMs, maxDelayMs, jitterRatio } = policy;
  const limits = policy.mode === "bounded" ? [policy.maxRetries, policy.retryableCodes.toSorted()] : [];
  return JSON.stringify([mode, ...limits, initialDelayMs, maxDelayMs, jitterRatio]);
}
