/*
 * Checks the arithmetic of working time: adding minutes that count only during opening hours,
 * telling whether an instant is open, and choosing the targets for a message. The cases start from
 * one calendar, WEEKDAYS, and override single members of it. Times are written with their offset,
 * so the results don't depend on the zone of the machine.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { addWorkingMinutes, isWorking, type SupportCalendar, targetsFor } from "@plenvaro/support-core/sla";

const WEEKDAYS: SupportCalendar = {
  mode: "business_hours",
  business_days: [1, 2, 3, 4, 5],
  holidays: ["2026-10-01"],
  business_hours: { start: 9, end: 18 },
  timeZone: "Asia/Shanghai",
};

// Over the weekend, 15 of the 30 minutes fit before Friday's closing at 18:00 and the other 15 run
// from Monday 09:00. A count that ends exactly at closing stays there and doesn't move to the next
// opening. In Berlin the opening hour follows the local clock, although the night is 14 or 16
// hours long.
for (const [what, from, minutes, due, calendar] of [
  ["over a weekend", "2026-03-06T17:45+08:00", 30, "2026-03-09T09:15+08:00", {}],
  ["to the very end of a day", "2026-03-06T17:45+08:00", 15, "2026-03-06T18:00+08:00", {}],
  ["from before opening, over two days", "2026-03-02T06:00+08:00", 600, "2026-03-03T10:00+08:00", {}],
  ["over a holiday", "2026-09-30T17:30+08:00", 60, "2026-10-02T09:30+08:00", {}],
  ["round the clock", "2026-03-06T23:00+08:00", 90, "2026-03-07T00:30+08:00", { mode: "always" }],
  [
    "when clocks go forward in the night before",
    "2026-03-28T17:30+01:00",
    60,
    "2026-03-29T09:30+02:00",
    { timeZone: "Europe/Berlin", business_days: [6, 7] },
  ],
  [
    "when clocks go back in the night before",
    "2026-10-24T17:30+02:00",
    60,
    "2026-10-25T09:30+01:00",
    { timeZone: "Europe/Berlin", business_days: [6, 7] },
  ],
  ["until midnight", "2026-03-02T23:30+08:00", 60, "2026-03-03T09:30+08:00", { business_hours: { start: 9, end: 24 } }],
] as const) {
  test(`working minutes are counted ${what}`, () => {
    // Members that a case doesn't name keep their value from WEEKDAYS.
    const reached = addWorkingMinutes(from, minutes, { ...WEEKDAYS, ...calendar });
    assert.equal(reached, new Date(due).toISOString());
  });
}

test("a calendar without a working day ends the count", () => {
  // Counting until enough working minutes are found would never end here. The call must still
  // return a time that can be parsed, since NaN would fail the comparison.
  assert.ok(Date.parse(addWorkingMinutes("2026-03-02T10:00Z", 60, { ...WEEKDAYS, business_days: [] })) > 0);
});

test("the opening minute is working time, the closing minute isn't", () => {
  const at = (time: string): boolean => isWorking(Date.parse(`${time}+08:00`), WEEKDAYS);
  // The last two are closed all day: 7 March 2026 is a Saturday, and 1 October is the listed
  // holiday.
  assert.deepEqual(
    ["2026-03-02T09:00", "2026-03-02T17:59", "2026-03-02T18:00", "2026-03-07T10:00", "2026-10-01T10:00"].map(at),
    [true, true, false, false, false],
  );
});

test("complaints and urgent mail have an hour at most, and the same time to be resolved", () => {
  const base = { first_response_minutes: 480, resolution_minutes: 999 };
  // The hour is a ceiling and not a fixed value: 480 minutes become 60, but 30 stay 30. The 999
  // minutes for the resolution stay as they are.
  const first = (intent: string, urgency: "high" | "normal", first_response_minutes = 480) =>
    targetsFor({ intent, urgency }, { ...base, first_response_minutes });
  assert.deepEqual(first("complaint", "normal"), { ...base, first_response_minutes: 60 });
  assert.deepEqual(first("logistics", "high"), { ...base, first_response_minutes: 60 });
  assert.deepEqual(first("complaint", "high", 30), { ...base, first_response_minutes: 30 });
  assert.deepEqual(first("logistics", "normal"), base);
});
