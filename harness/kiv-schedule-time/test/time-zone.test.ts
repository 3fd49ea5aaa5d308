/*
 * Checks `canonicalizeTimeZone` against a table of names, each with its canonical form or reason
 * for refusal.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { canonicalizeTimeZone } from "../src/index.ts";

test("a zone gets its canonical name, or the reason why it has none", () => {
  // Case is repaired only in names with a slash: "europe/berlin" reaches `Intl`, while "utc"
  // already fails the shape check.
  for (const [value, expected] of [
    ["UTC", "UTC"],
    ["Etc/UTC", "UTC"],
    ["Etc/GMT+8", "Etc/GMT+8"],
    ["europe/berlin", "Europe/Berlin"],
    ["Asia/Kolkata", "Asia/Calcutta"],
    ["America/North_Dakota/New_Salem", "America/North_Dakota/New_Salem"],
    ["", "blank"],
    [" ", "padded"],
    [" UTC", "padded"],
    ["utc", "not_area_location"],
    ["GMT", "not_area_location"],
    ["+08:00", "not_area_location"],
    ["Mars/Olympus", "unsupported"],
  ] as const) {
    const result = canonicalizeTimeZone(value);
    assert.equal(result.kind === "accepted" ? result.timeZone : result.reason, expected, value);
  }
});
