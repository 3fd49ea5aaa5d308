/*
 * Runs the setting assertions over a table of accepted and refused values, then checks how a
 * requested time-out is combined with its default and maximum.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  assertNonNegativeInteger,
  assertPositiveFinite,
  assertPositiveInteger,
  assertTimeoutMs,
  clampTimeout,
} from "@quorvane-ai/kiv-util-timeout";

test("a setting that breaks its rule is named", () => {
  // `assertTimeoutMs` takes the name last, so it is turned round to fit the table.
  const timeout = (name: string, value: unknown): void => assertTimeoutMs(value, name);
  // The bad values sit at the edges: 2 ** 53 is the first integer that isn't safe, and 2147483648
  // is one more than timers hold. The strings show that nothing is converted.
  const rules: [check: (name: string, value: unknown) => void, good: unknown[], bad: unknown[], rule: string][] = [
    [assertPositiveFinite, [0.5, 1e12], [0, -1, NaN, Infinity, "5", undefined], "a positive finite number"],
    [assertPositiveInteger, [1], [0, 1.5, 2 ** 53, "5"], "a positive integer"],
    [assertNonNegativeInteger, [0, 7], [-1, 0.5, null], "a non-negative integer"],
    [timeout, [0.5, 2147483647], [0, 2147483648, "5"], "a positive finite number no greater than 2147483647"],
  ];
  for (const [check, good, bad, rule] of rules) {
    for (const value of good) check("graceMs", value);
    for (const value of bad) assert.throws(() => check("graceMs", value), { message: `graceMs must be ${rule}` });
  }
});

test("a requested time-out is capped, and refused when it means nothing", () => {
  assert.equal(clampTimeout(undefined, 100, 500, "request.timeoutMs"), 100);
  assert.equal(clampTimeout(900, 100, 500, "request.timeoutMs"), 500);
  assert.throws(() => clampTimeout(0, 100, 500, "request.timeoutMs"), /^RangeError: request\.timeoutMs must be/);
});
