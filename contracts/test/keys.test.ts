import assert from "node:assert/strict";
import { test } from "node:test";
import {
  buildFailureSignature,
  canonicalJson,
  normalizeCompanyName,
  referenceKey,
  stripOneSuffix,
} from "../src/index.ts";

test("equal values have one canonical text", () => {
  const cases: [value: unknown, text: string][] = [
    [{ b: 1, a: [true, null], c: undefined, d: () => 1 }, '{"a":[true,null],"b":1}'],
    [{ a: 1, B: 2, b: { z: "\n", "10": 0, "9": 0 } }, '{"B":2,"a":1,"b":{"10":0,"9":0,"z":"\\n"}}'],
    // oxlint-disable-next-line no-sparse-arrays
    [[1, , undefined, Number.NaN, 1e21], "[1,null,null,null,1e+21]"],
    [undefined, "null"],
  ];
  for (const [value, text] of cases) assert.equal(canonicalJson(value), text);
});

test("a failure is named by where it happened and how", () => {
  assert.equal(buildFailureSignature({}), "unknown-domain:unknown-kind:global:unknown");
  assert.equal(
    buildFailureSignature({ action_domain: " Social: Post ", action_kind: "reply", category: "Rate limit" }),
    "social-post:reply:global:rate-limit",
  );
  assert.equal(buildFailureSignature({ failure_code: "E1", category: "other" }).split(":").at(-1), "e1");
  assert.equal(
    buildFailureSignature({ failure_code: 404 as never, category: "other" })
      .split(":")
      .at(-1),
    "other",
  );
});

test("a company has one key, however its name is written", () => {
  const spellings: [key: string, names: string[]][] = [
    [
      "acmetools",
      ["Acme Tools, Inc.", "ＡＣＭＥ　Tools Co., Ltd.", "acme-tools GmbH & Co. KG", "(Acme) Tools S.p.A. LLC"],
    ],
    ["上海明光", ["上海明光有限公司", "上海·明光 集团股份有限公司"]],
    // Nothing but a legal form is a name of its own.
    ["有限公司", ["有限公司"]],
    ["limited", ["Limited"]],
  ];
  for (const [key, names] of spellings) {
    for (const name of names) assert.equal(normalizeCompanyName(name), key, name);
  }
  assert.equal(stripOneSuffix("acme co ltd inc"), "acme co ltd");
  assert.equal(normalizeCompanyName(`acme${" inc".repeat(9)}`), "acmeinc");
});

test("references that differ have keys that differ", () => {
  const references = [
    { type: "a", id: "b:c" },
    { type: "a:b", id: "c" },
    { type: "a%3ab", id: "c" },
    { type: "a", id: "b|c" },
  ];
  assert.equal(new Set(references.map(referenceKey)).size, references.length);
  assert.ok(references.every((reference) => !referenceKey(reference).includes("|")));
});
