/*
 * Checks on plain strings, without a file or a store, which comments `editDocument` keeps and how
 * much `maskCredential` shows.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { editDocument } from "../src/edit-document.ts";
import { maskCredential } from "../src/mask.ts";

test("an entry takes its own comment with it, and no other", () => {
  const text = "version: 1\nrefs:\n  # Work\n\n  # a\n  A: x\n  # b\n  B: y\n\n  # c\n  C: z\n";
  const without = (name: string): string => editDocument(text, { section: "refs", name }, "FILE");
  // `# a` goes with the first entry, while `# Work`, set apart by an empty line, stays as a
  // heading.
  assert.equal(without("A"), "version: 1\nrefs:\n  # Work\n\n  # b\n  B: y\n\n  # c\n  C: z\n");
  assert.equal(without("B"), "version: 1\nrefs:\n  # Work\n\n  # a\n  A: x\n\n  # c\n  C: z\n");
});

test("a first entry finds a place, and what people wrote there stays", () => {
  const texts = ["# a\n# b\n{}", "version: 1\nrefs: # a\n  # b\n", "version: 1\n# a\nrefs: {} # b\n"];
  for (const text of texts) {
    assert.match(
      editDocument(text, { section: "refs", name: "A", value: "x" }, "FILE"),
      /# a\n[^]*# b\n[^]* {2}A: x\n$/,
    );
  }
});

test("a mask shows a telling prefix and both ends, and never most of a secret", () => {
  const bullets = "•".repeat(8);
  // Without a prefix 5 + 4 characters show and at least 8 must be hidden: 16 characters leave 7
  // and are covered whole, 17 leave 8. The hyphen in the last case comes after the first 12
  // characters, so it ends no prefix.
  const cases: [string, string][] = [
    ["0123456789abcdef", "•".repeat(16)],
    ["0123456789abcdefg", `01234${bullets}defg`],
    ["sk-0123456789abcdef", "•".repeat(19)],
    ["sk-0123456789abcdefg", `sk-01234${bullets}defg`],
    ["0123456789abcdefghijklmnopqrstuvwxyz-0123456789", `01234${"•".repeat(38)}6789`],
  ];
  for (const [secret, mask] of cases) assert.equal(maskCredential(secret), mask);
});
