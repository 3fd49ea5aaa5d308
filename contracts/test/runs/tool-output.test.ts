/*
 * Covers the helpers that keep a tool's output small enough for a model: paging rows, finding and
 * cutting the longest list in a result, and clipping text. In each case the output has to say that
 * something was left out, and for pages and clipped text also where to go on. The expected notes
 * are compared word for word or by pattern, so a change of wording shows up here.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { clipTextByLine, longestList, pageRows, withListCut } from "@plenvaro/contracts/runs";
import { assertSurvivesJunk } from "../junk.ts";

/**
 * Each row equals its index, so a wrong offset is visible in the values.
 */
const numbers = (length: number): number[] => Array.from({ length }, (_, index) => index);

test("a page tells the model what it got and how to go on", () => {
  // A page that holds everything carries no `page` member.
  assert.deepEqual(pageRows(numbers(5), { limit: 20 }), { rows: numbers(5) });
  assert.deepEqual(pageRows(numbers(30), { limit: 20 }).page, {
    total: 30,
    offset: 0,
    returned: 20,
    next_offset: 20,
    next: "共 30 条，这里给前 20 条；要看后面的用 offset=20 再调一次（limit 照旧，或加筛选缩小范围）",
  });
  const last = { total: 30, offset: 20, returned: 10, next: "共 30 条，这里给第 21–30 条，到底了" };
  assert.deepEqual(pageRows(numbers(30), { offset: 20, limit: 20 }).page, last);
  // With `sliced` the rows already start at the offset, so the total is 20 + 10 = 30.
  assert.deepEqual(pageRows(numbers(10), { offset: 20, limit: 20, sliced: true }).page, last);
  assert.equal(pageRows(numbers(10), { offset: 20, sliced: true, total: 99 }).page?.next_offset, 30);
  assert.equal(pageRows(numbers(3), { offset: 9 }).page?.next, "共 3 条，这里给空（已经到底），到底了");
});

test("the budget ends a page, but never before its first row", () => {
  // `[0,1,2]` has 7 characters and `[0,1,2,3]` has 9, so a budget of 8 ends after three rows.
  assert.deepEqual(pageRows(numbers(9), { budgetChars: 8 }).rows, [0, 1, 2]);
  assert.deepEqual(pageRows(["a long row", "b"], { budgetChars: 3 }).rows, ["a long row"]);
});

test("a model's offset and limit become whole numbers", () => {
  assert.deepEqual(pageRows(numbers(9), { offset: -3, limit: 0 }).rows, [0]);
  assert.deepEqual(pageRows(numbers(9), { offset: "2", limit: 2.7 }).rows, [2, 3]);
});

test("the longest list is the biggest within three member names", () => {
  // `deep` is longer than `rows` but lies four names down. `one` has a long text but a single
  // element.
  const root = { pair: [1, 2], one: ["x".repeat(999)], a: { b: { rows: numbers(50), c: { deep: numbers(99) } } } };
  assert.deepEqual(longestList(root), { path: ["a", "b", "rows"], list: numbers(50) });
  // On a tie the first list wins.
  assert.deepEqual(longestList({ first: [1, 2], second: [3, 4] })?.path, ["first"]);
  assert.equal(longestList({ one: [[1, 2, 3]] }), undefined);
});

test("a cut list keeps what stands around it, and never calls itself whole", () => {
  const root = { page: 1, data: { name: "n", page: {}, items: numbers(9) } };
  // Compared as a string because `deepEqual` ignores key order, and `truncated` must come first.
  // The `page` beside the list is dropped, the outer one stays.
  assert.equal(
    JSON.stringify(withListCut(root, ["data", "items"], 3, "cut")),
    '{"truncated":"cut","page":1,"data":{"name":"n","items":[0,1,2]}}',
  );
  // The cut works on a copy; the caller's list keeps its nine rows.
  assert.equal(root.data.items.length, 9);
  assert.deepEqual(withListCut(numbers(9), [], 2, "cut"), { truncated: "cut", items: [0, 1] });
  assert.equal(withListCut({ rows: [1, 2], truncated: false }, ["rows"], 1, "cut").truncated, "cut");
  assert.equal(withListCut({ rows: [1, 2], truncated: "own" }, ["rows"], 1, "cut").truncated, "own");
});

test("a text is cut at a late line break, else at the limit, and never inside a character", () => {
  const clip = (text: string): string => clipTextByLine(text, 10, { next: ({ shown }) => `从 ${shown} 接着读` });
  assert.equal(clip("0123456789"), "0123456789");
  assert.equal(clip("01234567\n9abc"), "[已截断：共 13 字，这里给前 8 字（1 行）；从 8 接着读]\n01234567");
  // The break after 3 characters is too early to use, so the cut falls at the limit of 10.
  assert.equal(clip("012\n456789abc"), "[已截断：共 13 字，这里给前 10 字（2 行）；从 10 接着读]\n012\n456789");
  // A cut at 10 would split the emoji's surrogate pair, so only 9 are given.
  assert.match(clip("012345678😀"), /前 9 字.*\n012345678$/);
});

test("junk makes none of them throw", async () => {
  const keys = ["offset", "limit", "sliced", "total", "budgetChars", "next", "page", "truncated"];
  await assertSurvivesJunk({ clipTextByLine, longestList, pageRows, withListCut }, keys);
});
