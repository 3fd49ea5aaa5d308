import { cutText } from "../text/cut-text.ts";
import { numberOf, recordOf, textOf } from "../text/lenient.ts";

/** The reason of a failed call whose request carried images that the model cannot take. */
export const NO_VISION_REASON = "no_vision";

export type ModelFailureKind = "key" | "balance" | "timeout" | "address" | "vision" | "other";

/** The order decides when a text has the signs of several kinds. */
const SIGNS: readonly (readonly [ModelFailureKind, readonly string[]])[] = [
  ["key", ["401", "403", "unauthorized", "invalid api key", "api key"]],
  ["balance", ["402", "insufficient", "balance", "余额"]],
  ["timeout", ["timeout", "timed out", "etimedout", "abort", "超时"]],
  ["address", ["404", "enotfound", "econnrefused", "provider_unavailable", "model not found", "连不上"]],
];

/** What a person has to fix after a failed model call. `detail` is the provider's message. */
export function modelFailureKind(failure: { reason?: string; detail?: string }): ModelFailureKind {
  const { reason, detail } = recordOf(failure);
  if (reason === "no_key" || reason === "unauthenticated") return "key";
  if (reason === NO_VISION_REASON) return "vision";
  const text = `${textOf(reason)} ${textOf(detail)}`.toLowerCase();
  return SIGNS.find(([, signs]) => signs.some((sign) => text.includes(sign)))?.[0] ?? "other";
}

export interface RetryFacts {
  /** The number of this retry, from 1. */
  attempt: number;
  max_retries: number;
  delay_ms: number;
  status?: number;
  code?: string;
  message: string;
}

/** The line that a person sees while a model step waits to be sent again. */
export function modelRetryNote(retry: RetryFacts): string {
  const given = recordOf(retry);
  const count = (name: keyof RetryFacts) => numberOf(given[name]) ?? 0;
  const seconds = Math.max(0, Math.round(count("delay_ms") / 100) / 10);
  const status = numberOf(given.status);
  const cause = status === undefined ? textOf(given.code) || cutText(textOf(given.message), 80) : `HTTP ${status}`;
  return `重试了 ${count("attempt")}/${count("max_retries")} 次：${cause}，${seconds} 秒后只重发这一步`;
}
