/*
 * Turns a failed call into the facts for the "model.provider_down" event and the caller's error.
 * Both get the same `ProviderDown` object.
 */
import type { CallMeta, ModelRef } from "../call.ts";
import { GatewayError, ProviderError } from "../errors.ts";
import type { Emit } from "../events.ts";
import { failureFacts } from "../sources/retry.ts";

export type FailedAttempt = { model: ModelRef; message: string; status?: number; code?: string; duration_ms?: number };

export type ProviderDown = { model: ModelRef; attempts: FailedAttempt[] };

export function attemptsOf(model: ModelRef, error: unknown, duration_ms?: number): FailedAttempt[] {
  // An error that lists its own tries gives one entry for each. Here `duration_ms` is ignored,
  // since it spans them all.
  if (error instanceof ProviderError && error.tries?.length) return error.tries.map((tried) => ({ model, ...tried }));
  // The duration is left out when unknown, while a measured 0 is kept.
  return [{ model, ...failureFacts(error), ...(duration_ms !== undefined && { duration_ms }) }];
}

/** Reports the failure of a call that is made only once, and gives the error for its caller. */
export function reportProviderDown(
  emit: Emit,
  meta: CallMeta,
  model: ModelRef,
  error: unknown,
  message: string,
): GatewayError {
  const down: ProviderDown = { model, attempts: attemptsOf(model, error) };
  emit("model.provider_down", meta, down);
  return new GatewayError("provider_unavailable", message, down);
}
