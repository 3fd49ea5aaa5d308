import type { RetryFacts } from "@plenvaro/contracts/runs";
import { cutText } from "@plenvaro/contracts/text";
import { messageOf } from "@quorvane-ai/kiv-error";
import { isModelsAnswer, ProviderError } from "../errors.ts";
import { netCauseOf } from "../wire/net-cause.ts";

export interface RetryPolicy {
  /** After the first attempt. */
  max_retries: number;
  initial_delay_ms: number;
  /** Caps the backoff, and also what a provider asks for. */
  max_delay_ms: number;
  /** The share by which a delay is spread up or down. */
  jitter_ratio: number;
}

export interface RetryRecord extends RetryFacts {
  /** How long the failed attempt took. */
  duration_ms: number;
}

export function resolveModelRetry(policy: Partial<RetryPolicy> | false = {}): RetryPolicy {
  const given = policy === false ? { max_retries: 0 } : policy;
  const { max_retries = 3, initial_delay_ms = 500, max_delay_ms = 8000, jitter_ratio = 0.2 } = given;
  return { max_retries, initial_delay_ms, max_delay_ms, jitter_ratio };
}

/** 408, 429, a server's error, or no answer at all. */
export function isRetryable(error: unknown): error is ProviderError {
  if (!(error instanceof ProviderError) || isModelsAnswer(error)) return false;
  const { status } = error;
  return status === undefined || status === 408 || status === 429 || status >= 500;
}

export function retryDelayMs(
  policy: RetryPolicy,
  attempt: number,
  retry_after_ms?: number,
  random: () => number = Math.random,
): number {
  if (retry_after_ms !== undefined && retry_after_ms > 0)
    return Math.min(Math.ceil(retry_after_ms), policy.max_delay_ms);
  const base = Math.min(policy.initial_delay_ms * 2 ** (attempt - 1), policy.max_delay_ms);
  return Math.max(0, Math.round(base * (1 + (2 * random() - 1) * policy.jitter_ratio)));
}

/** A Retry-After header, seconds or a date, as the milliseconds to wait. */
export function parseRetryAfter(value: string | null | undefined, now_ms: number = Date.now()): number | undefined {
  if (!value?.trim()) return undefined;
  const seconds = Number(value);
  if (Number.isFinite(seconds)) return seconds >= 0 ? Math.round(seconds * 1000) : undefined;
  const date = Date.parse(value);
  return Number.isNaN(date) ? undefined : Math.max(0, date - now_ms);
}

export function retryRecord(retry: {
  error: unknown;
  attempt: number;
  policy: RetryPolicy;
  max_retries?: number;
  delay_ms: number;
  duration_ms: number;
}): RetryRecord {
  const { error, attempt, policy, max_retries = policy.max_retries, delay_ms, duration_ms } = retry;
  return { attempt, max_retries, delay_ms, duration_ms, ...failureFacts(error) };
}

/** A failure as retry records and events tell it. */
export function failureFacts(error: unknown): { status?: number; code?: string; message: string } {
  const own = error instanceof ProviderError ? error : undefined;
  const code = own?.code ?? netCauseOf(error).code;
  return {
    ...(own?.status !== undefined && { status: own.status }),
    ...(code !== undefined && { code }),
    message: cutText(messageOf(error), 240),
  };
}
