/*
 * Runs `contextTextOf` over a table of contents and compares each result with an exact string.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { contextTextOf } from "../../src/runs/index.ts";

test("content gives its own words, else a bounded piece of its JSON, and never fails", () => {
  const circle: { self?: unknown } = {};
  circle.self = circle;
  // `{"note":"` takes 9 characters, so 3,991 x's fill a piece of 4,000.
  const cases: [unknown, string][] = [
    ["你好", "你好"],
    [{ text: "", body: "正文" }, ""],
    [{ text: 7, body: "正文" }, "正文"],
    [{ note: "x".repeat(5_000) }, `{"note":"${"x".repeat(3_991)}`],
    [circle, ""],
    [7, ""],
    [null, ""],
  ];
  for (const [content, expected] of cases) assert.equal(contextTextOf(content), expected);
});
