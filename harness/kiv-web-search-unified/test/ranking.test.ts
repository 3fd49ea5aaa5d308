/*
 * Checks the ranking steps and the shaping of queries on inputs small enough to work out by hand.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { WebSource } from "@quorvane-ai/kiv-web";
import { shapeQuery } from "../src/query.ts";
import { fuseRanks, removeDuplicates, rerank } from "../src/ranking.ts";

const list = (urls: string): WebSource[] => urls.split(" ").map((url) => ({ url }));

test("what several lists hold comes first, and ties keep their order", () => {
  // Addresses differ only in case, so b scores 1/11 + 1/10, ahead of a with 1/10 and c with 1/11.
  assert.deepEqual(fuseRanks([list("a b"), list("B c")], 10), list("b a c"));
  // A k of 0 gives way to the default, and both score 1/60.
  assert.deepEqual(fuseRanks([list("a"), list("b")], 0), list("a b"));
});

test("a duplicate fills in what the first one lacks", () => {
  const sources = [
    { url: "a", title: "Green tea" },
    { url: "A", title: "Other", snippet: "s" },
    { url: "b", title: "green TEA!", publishedAt: "today" },
  ];
  const first = { url: "a", title: "Green tea", snippet: "s" };
  assert.deepEqual(removeDuplicates(sources, "url"), [first, sources[2]]);
  // Both titles have the words "green" and "tea", a similarity of 1, so b merges into a and leaves
  // its date.
  assert.deepEqual(removeDuplicates(sources, "url+title"), [{ ...first, publishedAt: "today" }]);
});

test("the query counts most in a title and least in an address", () => {
  const sources = [{ url: "none" }, { url: "x/tea" }, { url: "s", snippet: "绿茶" }, { url: "t", title: "Tea" }];
  // The scores are 0, 1, 2 and 3, which reverses the list.
  assert.deepEqual(rerank(sources, "tea 茶"), sources.toReversed());
});

test("a query loses its polite beginning, but not its words", () => {
  // The first query takes three passes, one prefix at a time. A lone 请问 stays, because the pattern
  // needs something after it.
  const cases = {
    " Please,  search for\n请帮我查一下：绿茶 ": "绿茶",
    "pleased customers": "pleased customers",
    请问: "请问",
    " \n": "",
  };
  for (const [written, shaped] of Object.entries(cases)) assert.equal(shapeQuery(written), shaped);
});
