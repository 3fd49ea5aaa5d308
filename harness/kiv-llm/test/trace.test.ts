/*
 * Pins three helpers for recording model calls: one bounds a trace line, one reads tool arguments,
 * and one adds up token usage. What they share is that loss must show, as a truncated mark, as raw
 * text or as a sum that isn't complete.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { JsonValue } from "@quorvane-ai/kiv-util-values";
import { addUsage, boundJsonLine, parseArguments, type TokenUsage } from "../src/index.ts";

test("a trace line fits its limit and says when something is missing", () => {
  let deep: JsonValue = 1;
  for (let depth = 0; depth < 50; depth += 1) deep = [deep];
  const many = Array.from({ length: 50 }, () => "word");
  // The limits are 10 bytes for a text and 200 for the line. Eight letters and a three-byte euro
  // sign make 11 bytes, so the sign goes as a whole. A list that is too long is dropped entirely,
  // while the small member after it stays.
  const cases: [event: Record<string, JsonValue>, line: string | RegExp][] = [
    [{ ok: true }, '{"type":"t","ok":true}'],
    [{ text: "aaaaaaaa€" }, '{"type":"t","text":"aaaaaaaa","truncated":true}'],
    [{ deep }, /\[{30,}"\[truncated: depth\]"\]{30,}.*"truncated":true/],
    [{ many, ok: null }, '{"type":"t","ok":null,"truncated":true}'],
    [Object.fromEntries(many.map((word, place) => [place, word])), '{"type":"t","truncated":true}'],
  ];
  for (const [members, expected] of cases) {
    const line = boundJsonLine({ type: "t", ...members }, 10, 200);
    if (typeof expected === "string") assert.equal(line, expected);
    else assert.match(line, expected);
    // The line break counts towards the limit.
    assert.ok(Buffer.byteLength(`${line}\n`) <= 200);
  }
});

test("arguments that can't be read stay text", () => {
  // JSON.parse turns 1e999 into Infinity, which JSON can't express, so the raw text is kept.
  const cases: [raw: string, value: JsonValue][] = [
    ["", {}],
    ['{"a":[1]}', { a: [1] }],
    ['{"a":1e999}', '{"a":1e999}'],
    ['{"a":"hal', '{"a":"hal'],
  ];
  for (const [raw, value] of cases) assert.deepEqual(parseArguments(raw), value);
});

test("a sum of usages holds only what every attempt reported", () => {
  const first: TokenUsage = { inputTokens: 10, outputTokens: 2, cacheReadTokens: 5, reasoningTokens: 1 };
  const second: TokenUsage = { inputTokens: 1, outputTokens: 1, reasoningTokens: 1, totalTokens: 3 };
  let sum = addUsage({ complete: true }, first);
  assert.deepEqual(sum, { complete: true, usage: first });
  sum = addUsage(sum, second);
  // Each side reported one count that the other lacks, cacheReadTokens and totalTokens, so the sum
  // has neither.
  const usage = { inputTokens: 11, outputTokens: 3, reasoningTokens: 2 };
  assert.deepEqual(sum, { complete: true, usage });
  // An attempt without a report leaves the sums alone but marks them as incomplete.
  assert.deepEqual(addUsage(sum, undefined), { complete: false, usage });
});
