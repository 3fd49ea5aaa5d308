/*
 * Guards numeric settings: each assertion works out whether its rule holds and leaves the error to
 * `check`, so that messages share one form. After a call returns, TypeScript treats the value as a
 * number.
 */
import { MAX_TIMER_DELAY_MS } from "./max-timer-delay.ts";

export function assertPositiveFinite(name: string, value: unknown): asserts value is number {
  // `Number.isFinite` doesn't convert, so "5" fails here; `Number(value)` merely satisfies the
  // type checker.
  check(Number.isFinite(value) && Number(value) > 0, name, "a positive finite number");
}

export function assertPositiveInteger(name: string, value: unknown): asserts value is number {
  // Safe integers end at 2 ** 53 - 1; beyond that, neighbouring integers can't be told apart.
  check(Number.isSafeInteger(value) && Number(value) > 0, name, "a positive integer");
}

export function assertNonNegativeInteger(name: string, value: unknown): asserts value is number {
  check(Number.isSafeInteger(value) && Number(value) >= 0, name, "a non-negative integer");
}

/** A time-out that timers can hold. */
export function assertTimeoutMs(value: unknown, name = "timeoutMs"): asserts value is number {
  const fits = Number.isFinite(value) && Number(value) > 0 && Number(value) <= MAX_TIMER_DELAY_MS;
  check(fits, name, `a positive finite number no greater than ${MAX_TIMER_DELAY_MS}`);
}

/** The time-out to use: what was asked for, else the default, and never more than the maximum. */
export function clampTimeout(requested: number | undefined, defaultMs: number, maxMs: number, label: string): number {
  // Only `undefined` selects the default. A requested 0 throws.
  if (requested !== undefined) assertPositiveFinite(label, requested);
  // With a default of 100 and a maximum of 500, 900 gives 500 and no request gives 100.
  return Math.min(requested ?? defaultMs, maxMs);
}

function check(holds: boolean, name: string, rule: string): void {
  if (!holds) throw new RangeError(`${name} must be ${rule}`);
}
