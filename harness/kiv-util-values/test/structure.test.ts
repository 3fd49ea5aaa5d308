/*
 * Tests the helpers for plain data: deepFreeze, deepEqualJson and assertNever, each by its results
 * on small hand-made values.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { assertNever, deepEqualJson, deepFreeze } from "@quorvane-ai/kiv-util-values";

test("freezing reaches through frozen records and cycles, and leaves signals able to fire", () => {
  const controller = new AbortController();
  const inner = { list: [{ a: 1 }] };
  // The outer record is frozen beforehand but `inner` isn't, so a walk that stops at frozen
  // objects would miss it. The Buffer matters because Object.freeze throws on a typed array that
  // has elements.
  const value: Record<string, unknown> = {
    outer: Object.freeze({ inner }),
    signal: controller.signal,
    bytes: Buffer.of(1),
  };
  // Closes a cycle, on which a walk that forgets where it has been would never end.
  value["self"] = value;

  assert.equal(deepFreeze(value), value);
  assert.ok(Object.isFrozen(value) && Object.isFrozen(inner) && Object.isFrozen(inner.list[0]));
  let fired = false;
  controller.signal.addEventListener("abort", () => (fired = true));
  controller.abort();
  assert.ok(fired);
});

test("JSON values are equal by structure", () => {
  const cases: [unknown, unknown, boolean][] = [
    [{ a: 1, b: [{ c: null }] }, { b: [{ c: null }], a: 1 }, true],
    [["x"], { 0: "x" }, false],
    [{ a: 1 }, { b: 1 }, false],
    [{ a: 1 }, { a: 1, b: 2 }, false],
    [[1, 2], [1], false],
    [{ toString: 1 }, {}, false],
    [null, {}, false],
    [1, "1", false],
    [Number.NaN, Number.NaN, false],
  ];
  for (const [a, b, expected] of cases) {
    assert.equal(deepEqualJson(a, b), expected, JSON.stringify([a, b]));
    // Both directions are needed: a comparison by the left side's keys alone would take { a: 1 }
    // for { a: 1, b: 2 }.
    assert.equal(deepEqualJson(b, a), expected, JSON.stringify([b, a]));
  }
});

test("a variant outside its closed set is named", () => {
  assert.throws(() => assertNever("paused" as never, "FinishReason"), /unexpected FinishReason: paused/);
  assert.throws(() => assertNever({ type: "ghost" } as never, "session event"), /unexpected session event: ghost/);
});
