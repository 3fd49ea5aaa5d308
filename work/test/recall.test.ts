/*
 * Checks how a loose description is turned into search terms, and how those are matched against a
 * matter. Scoring ranks by the field in which a term is found, while the word filter only says yes
 * or no. One shared document serves both and is only read.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { keywordScore, queryTerms, textMatches } from "../src/index.ts";
import { setUp } from "./kit.ts";

const matter = setUp().open("供应商报价", { summary: "Waiting for ACME" });
const document = { matter, people: ["王芳"], labels: ["客户服务"], body: "发票 7" };

// Chinese has no spaces, so a run is cut into overlapping pairs: 供应商 gives 供应 and 应商, and a single
// character stays as it is. In the third case "12 days ago" goes as a time while the lone 7 stays,
// and the repeated AB1 is kept once, in lower case.
test("a description loses its time and its asking, and is cut into words", () => {
  for (const [description, terms] of [
    ["帮我找一下上周那个供应商", "供应 应商"],
    ["最近 3 天的供", "供"],
    ["a AB1 7 ab1, 12 days ago カナ", "ab1 7 カナ"],
    ["the invoice from last 30 days", "invoice"],
  ] as const)
    assert.equal(queryTerms(description).join(" "), terms);
});

// Neighbouring pairs found in the same field are joined again in `why`, so a reader sees 供应商 and
// not its pieces. Labels earn a third of what a title does, and words found nowhere leave no
// entry.
test("a term counts for the weightiest field that holds it, and labels alone are weak", () => {
  for (const [description, score, why, strong] of [
    ["", 0, [], false],
    ["供应商", 1, ["title:供应商"], true],
    ["客户服务", 3 / 9, ["labels:客户服务"], false],
    ["发票 acme 王芳 none neither", 5 / 12, ["body:发票", "summary:acme", "people:王芳"], true],
  ] as const)
    assert.deepEqual(keywordScore(queryTerms(description), document), { score, why, strong });
});

test("the word filter needs every word, each within one field", () => {
  // "acme" and "王芳" may sit in different fields. "王芳客户" is one word, and it fails because its
  // halves are in two fields.
  assert.deepEqual(
    ["  ", "acme 王芳", "acme 李", "王芳客户"].map((query) => textMatches(query, document)),
    [true, true, false, false],
  );
});
