/*
 * Checks the size limits for session titles and returns them as a frozen object. Only the three
 * known settings are copied, so other keys are dropped without an error.
 */
import { assertPositiveInteger } from "@quorvane-ai/kiv-util-timeout";
import { isRecord } from "@quorvane-ai/kiv-util-values";

export interface SessionTitleConfig {
  /** How much of the first prompt makes the fallback title. */
  readonly fallbackMaxWords: number;
  readonly fallbackMaxBytes: number;
  /** Longer titles of users and providers are cut. */
  readonly maxTitleBytes: number;
}

export function resolveSessionTitleConfig(config: unknown): SessionTitleConfig {
  if (!isRecord(config)) throw new Error("session-title: configuration is required");
  const { fallbackMaxWords, fallbackMaxBytes, maxTitleBytes } = config;
  assertPositiveInteger("session-title: fallbackMaxWords", fallbackMaxWords);
  assertPositiveInteger("session-title: fallbackMaxBytes", fallbackMaxBytes);
  assertPositiveInteger("session-title: maxTitleBytes", maxTitleBytes);
  // A fallback title is cut to its own limit alone before it is logged, so this check is what
  // keeps it within maxTitleBytes. Equal limits pass.
  if (fallbackMaxBytes > maxTitleBytes)
    throw new Error("session-title: fallbackMaxBytes must not exceed maxTitleBytes");
  return Object.freeze({ fallbackMaxWords, fallbackMaxBytes, maxTitleBytes });
}
