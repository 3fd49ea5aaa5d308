/*
 * Runs two parsers over one table, where each row names the parser, a text, and either the epoch
 * in milliseconds or the reason for refusal.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { fourDigitYearEpoch, parseOffsetInstant } from "../src/index.ts";

const NEW_YEAR = Date.UTC(2024, 0, 1);

test("an instant is read with its offset, or refused with the reason", () => {
  // An offset of +05:30 is ahead of UTC, so 19,800,000 ms come off. The year 0050 row uses
  // `Date.parse` because `Date.UTC` would read 50 as 1950.
  for (const [parse, text, expected] of [
    [parseOffsetInstant, "2024-01-01T00:00:00.5Z", NEW_YEAR + 500],
    [parseOffsetInstant, "2024-01-01T00:00:00+05:30", NEW_YEAR - 19_800_000],
    [parseOffsetInstant, "2024-01-01T00:00:00-01:00", NEW_YEAR + 3_600_000],
    [parseOffsetInstant, "0050-01-01T00:00:00Z", Date.parse("0050-01-01T00:00:00Z")],
    [parseOffsetInstant, "2024-01-01T00:00:00-00:00", "invalid_numeric_offset"],
    [parseOffsetInstant, "2023-02-29T12:00:00Z", "not_a_calendar_date"],
    [parseOffsetInstant, "2024-01-01T24:00:00Z", "out_of_range"],
    [parseOffsetInstant, "0000-06-01T00:00:00Z", "out_of_range"],
    [parseOffsetInstant, "2024-01-01T00:00:00", "not_rfc3339"],
    [fourDigitYearEpoch, "2024-01-01T00:00:00.000Z", NEW_YEAR],
    [fourDigitYearEpoch, "2024-01-01T00:00:00Z", "not_rfc3339"],
    [fourDigitYearEpoch, "2024-02-30T00:00:00.000Z", "not_a_calendar_date"],
  ] as const) {
    const result = parse(text);
    // The text is the assertion message, so a failure names its row.
    assert.equal(result.kind === "accepted" ? result.epoch : result.reason, expected, text);
  }
});
