/*
 * Checks the form and uniqueness of generated identifiers.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { randomUUID } from "@quorvane-ai/kiv-util-crypto";

test("identifiers are version 4 and never repeat", () => {
  // At 256 identifiers per fill, 2000 take eight fills, so refilling is covered.
  const identifiers = Array.from({ length: 2000 }, randomUUID);
  for (const identifier of identifiers) {
    assert.match(identifier, /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
  }
  assert.equal(new Set(identifiers).size, identifiers.length);
});
