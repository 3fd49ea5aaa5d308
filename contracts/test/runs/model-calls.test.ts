/*
 * Checks how a failed model call is sorted and described, and how a model's reasoning options and
 * token price are worked out. Each test feeds literal objects to one pure function and shares no
 * state with the others. The last test hands all four functions to a common junk check.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { modelFailureKind, modelRetryNote, NO_VISION_REASON } from "../../src/runs/model-failure.ts";
import { pricingReasoningOf, tokenMixCost } from "../../src/runs/model-pricing.ts";
import { assertSurvivesJunk } from "../junk.ts";

test("a failure's kind says what to fix", () => {
  // A decisive `reason` beats the detail, so `no_key` wins over "timeout". Otherwise the detail
  // decides, whatever its case, and 403 outranks a timeout.
  const cases = [
    [{ reason: "no_key", detail: "timeout" }, "key"],
    [{ reason: NO_VISION_REASON, detail: "401" }, "vision"],
    [{ detail: "403 after a timeout" }, "key"],
    [{ detail: "余额不足" }, "balance"],
    [{ reason: "provider_unavailable", detail: "Request Timed Out" }, "timeout"],
    [{ detail: "ECONNREFUSED 127.0.0.1:80" }, "address"],
    [{}, "other"],
  ] as const;
  for (const [failure, kind] of cases) assert.equal(modelFailureKind(failure), kind);
});

test("a retry's note names the status, else the code, else the start of the message", () => {
  const retry = { attempt: 1, max_retries: 3, delay_ms: 1550, message: "x".repeat(100) };
  assert.equal(
    modelRetryNote({ ...retry, status: 429, code: "E", delay_ms: 0 }),
    "重试了 1/3 次：HTTP 429，0 秒后只重发这一步",
  );
  // 1550 ms is shown as 1.6 seconds.
  assert.equal(modelRetryNote({ ...retry, code: "EPIPE" }), "重试了 1/3 次：EPIPE，1.6 秒后只重发这一步");
  assert.match(modelRetryNote(retry), /：x{80}，/);
});

test("reasoning options keep only the efforts that are known and listed", () => {
  // `wild` is unknown and the second `max` a duplicate. `low` is known but not listed in
  // `efforts`, so `standard` goes too.
  const reasoning = {
    efforts: ["max", "wild", "off", "max"],
    default: "low",
    levels: { fast: "off", standard: "low", deep: 3 },
  };
  assert.deepEqual(pricingReasoningOf({ reasoning }), { efforts: ["off", "max"], levels: { fast: "off" } });
  for (const none of [undefined, [], { efforts: "max" }, { efforts: ["off"] }]) {
    assert.equal(pricingReasoningOf({ reasoning: none }), undefined);
  }
});

test("a mix is priced by its shares", () => {
  // Without a cached price, cached tokens cost as much as input: 0.25 × 1 + 0.25 × 1 + 0.5 × 3 =
  // 2.
  assert.equal(tokenMixCost({ in: 1, out: 3 }, { input: 500, cached: 500, output: 1000 }), 2);
  // The negative share counts as 0, which leaves (1 × 0 + 1 × 3) / 2 = 1.5.
  assert.equal(tokenMixCost({ in: 1, out: 3, cached: 0 }, { input: -5, cached: 1, output: 1 }), 1.5);
  // With no share left the result is 0, not the NaN of 0 / 0.
  assert.equal(tokenMixCost({ in: 1, out: 3 }, { input: -1, cached: -1, output: -1 }), 0);
});

test("junk from a provider or the price list makes nothing throw", () =>
  assertSurvivesJunk(
    { modelFailureKind, modelRetryNote, pricingReasoningOf, tokenMixCost },
    "reason detail status code message reasoning efforts levels in out cached input".split(" "),
  ));
