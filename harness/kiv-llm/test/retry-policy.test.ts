/*
 * Pins how a partial retry configuration becomes a full policy, which configurations are refused,
 * and how a policy turns into a key. Every refusal must name the option under the path that was
 * passed in, here "p".
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { resolveBackoff, resolveRetryPolicy, type RetryPolicyConfig, retryPolicyKey } from "../src/index.ts";

test("a policy takes its defaults and refuses what timers or people can't mean", () => {
  const backoff = { initialDelayMs: 1000, maxDelayMs: 30_000, jitterRatio: 0.2 };
  assert.deepEqual(resolveBackoff(undefined, "p"), backoff);
  assert.deepEqual(resolveBackoff({ jitterRatio: 1 }, "p"), { ...backoff, jitterRatio: 1 });
  assert.deepEqual(resolveRetryPolicy(undefined, "p"), {
    mode: "bounded",
    maxRetries: 4,
    retryableCodes: ["RATE_LIMIT", "SERVER", "TIMEOUT", "TRANSPORT"],
    ...backoff,
  });
  assert.deepEqual(resolveRetryPolicy({ mode: "always" }, "p"), { mode: "always", ...backoff });

  // A Node timer can't wait longer than 2147483647 ms, so one more is refused. The mode "always"
  // has no bound on retries, which is why maxRetries is an error beside it.
  const refusals: [config: object, message: string | RegExp][] = [
    [{ initialDelayMs: 0 }, "p.initialDelayMs must be a positive finite number no greater than 2147483647"],
    [{ maxDelayMs: 2_147_483_648 }, "p.maxDelayMs must be a positive finite number no greater than 2147483647"],
    [{ initialDelayMs: 5000, maxDelayMs: 1000 }, "p.initialDelayMs must be less than or equal to maxDelayMs"],
    [{ jitterRatio: 1.5 }, "p.jitterRatio must be between 0 and 1"],
    [{ jitter: 1 }, /p\.jitter /],
    [{ mode: "always", maxRetries: 3 }, /p\.maxRetries /],
    [{ mode: "never" }, /p\.mode /],
    [{ maxRetries: -1 }, /p\.maxRetries /],
    [{ retryableCodes: "SERVER" }, /p\.retryableCodes /],
  ];
  for (const [config, message] of refusals) {
    // A string must equal the whole message, while a pattern need only match part of it. The cast
    // lets configurations through that the compiler would reject.
    assert.throws(() => resolveRetryPolicy(config as RetryPolicyConfig, "p"), { message });
  }
});

test("policies that differ only in the order of their codes share a key", () => {
  const keyOf = (config: RetryPolicyConfig): string => retryPolicyKey(resolveRetryPolicy(config, "p"));
  assert.equal(keyOf({ retryableCodes: ["B", "A"] }), keyOf({ retryableCodes: ["A", "B"] }));
  // The key is built after defaults are filled in and codes sorted, so leaving out an option and
  // spelling out its default give the same key.
  assert.equal(keyOf({ mode: "bounded", retryableCodes: ["B", "A"] }), '["bounded",4,["A","B"],1000,30000,0.2]');
  assert.equal(keyOf({ mode: "always" }), '["always",1000,30000,0.2]');
});
