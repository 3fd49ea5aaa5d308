import type { Backoff, LlmFailure } from "@quorvane-ai/kiv-llm";
import { MAX_TIMER_DELAY_MS } from "@quorvane-ai/kiv-util-timeout";
import { sleep } from "@quorvane-ai/kiv-util-values";

/**
 * How long to wait before the n-th retry, which counts from 1. The wait doubles each time; chance only shortens it. A
 * provider that asks for more time gets it, for it would refuse an earlier attempt.
 */
export function retryDelayMs(backoff: Backoff, retry: number, failure: LlmFailure, chance = Math.random()): number {
  const { initialDelayMs, maxDelayMs, jitterRatio } = backoff;
  const delayMs = Math.min(initialDelayMs * 2 ** (retry - 1), maxDelayMs) * (1 - jitterRatio * chance);
  return Math.min(Math.max(delayMs, failure.providerRetryAfterMs ?? 0), MAX_TIMER_DELAY_MS);
}

/** True after the delay, false as soon as the signal fires. */
export function cancellableDelay(delayMs: number, signal: AbortSignal): Promise<boolean> {
  return sleep(delayMs, signal).then(
    () => true,
    () => false,
  );
}
