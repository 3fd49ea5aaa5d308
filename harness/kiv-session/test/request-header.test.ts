/*
 * Checks that request headers are compared in a canonical form, so that two spellings of one call
 * count as equal.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { canonicalHeader, headerEquals, type RequestHeader } from "@quorvane-ai/kiv-session";

test("two request headers are equal when they describe the same call", () => {
  const config = { provider: "p", model: "m", maxTokens: 5 };
  const tool = { name: "t", description: "d", parameters: { type: "object", title: "T" } };
  const header: RequestHeader = { config };
  assert.deepEqual(canonicalHeader({ config, tools: [], adapterDefaults: {} }), header);
  const full: RequestHeader = { config, adapterDefaults: { maxTokens: true }, tools: [tool] };
  assert.deepEqual(canonicalHeader(full), full);

  // Empty tools and adapterDefaults equal missing ones, and the order of keys in a tool's
  // parameters doesn't matter. An empty stop list does make a difference, as config is not
  // stripped of empty members.
  const cases: [RequestHeader, RequestHeader, boolean][] = [
    [header, { config: { ...config }, tools: [], adapterDefaults: {} }, true],
    [full, { ...full, tools: [{ ...tool, parameters: { title: "T", type: "object" } }] }, true],
    [full, { ...full, tools: [{ ...tool, description: "e" }] }, false],
    [full, { ...full, tools: [tool, tool] }, false],
    [full, { ...full, adapterDefaults: {} }, false],
    [header, { config: { ...config, stop: [] } }, false],
  ];
  for (const [a, b, expected] of cases) assert.equal(headerEquals(a, b), expected, JSON.stringify([a, b]));
});
