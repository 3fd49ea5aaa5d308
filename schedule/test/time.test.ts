/*
 * Checks the calendar arithmetic of the scheduler against fixed instants. Inputs and expected
 * values are mostly UTC texts, while the rule or day under test is read on a zone's own clock, so
 * clock changes show up as shifted UTC hours. The cases share no state, and the machine's clock
 * and zone don't enter into them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  localMidnight,
  makeIdFactory,
  MARKET_ZONE,
  marketTimeZone,
  nextCronAfter,
  parseCron,
  reportWeek,
  tzOffsetMinutes,
} from "../src/index.ts";

const NEW_YORK = "America/New_York";
const minuteOf = (ms: number) => new Date(ms).toISOString().slice(0, 16);

test("a cron rule fires at the next minutes whose wall clock matches", () => {
  // In the second row the minutes are 5, 25, 45 and 7, the hours 1 and 3, and 7 means Sunday: from
  // 01:07:30 the next are 01:25, 01:45 and 03:05. Where both day fields are restricted, either may
  // match: Friday the 10th, then Monday the 13th. New York skips 02:30 on 8 March and has 01:30
  // twice on 1 November.
  for (const [expr, tz, from, expected] of [
    ["  0  9 * * 1 ", "Asia/Shanghai", "2026-03-02T01:00", "2026-03-09T01:00"],
    ["5/20,7 1-3/2 * * 7", "UTC", "2026-03-01T01:07:30", "2026-03-01T01:25 2026-03-01T01:45 2026-03-01T03:05"],
    ["0 0 13 * 5", "UTC", "2026-04-09T00:00", "2026-04-10T00:00 2026-04-13T00:00 2026-04-17T00:00"],
    ["0 0 13 * *", "UTC", "2026-12-13T00:00", "2027-01-13T00:00"],
    ["0 0 29 2 *", "UTC", "2024-02-29T00:00", "2028-02-29T00:00"],
    ["30 2 * * *", NEW_YORK, "2026-03-07T08:00", "2026-03-09T06:30"],
    ["30 1 * * *", NEW_YORK, "2026-11-01T00:00", "2026-11-01T05:30 2026-11-01T06:30 2026-11-02T06:30"],
    ["30 0 * * 1", NEW_YORK, "2026-03-08T05:00", "2026-03-09T04:30"],
    ["30 0 1 4 *", "Europe/Berlin", "2026-03-01T00:00", "2026-03-31T22:30"],
    ["50 3 * * *", "Pacific/Chatham", "2026-09-26T12:00", "2026-09-26T14:05"],
  ] as const) {
    // Each result becomes the start of the next search, so a row makes as many calls as it expects
    // times. A start that matches is itself passed over.
    let at = Date.parse(`${from}Z`);
    assert.equal(
      expected
        .split(" ")
        .map(() => minuteOf((at = nextCronAfter(expr, at, tz))))
        .join(" "),
      expected,
      expr,
    );
  }
});

test("a rule that is malformed or never fires is refused", () => {
  for (const [expr, message] of [
    ["0 9 * *", /五段：0 9 \* \*$/],
    ["0 9 * * 1 2", /五段/],
    ["60 * * * *", /「分」/],
    ["*/0 * * * *", /「分」/],
    ["0 5-1 * * *", /「时」/],
    ["0 0 0 * *", /「日」/],
    ["0 0 1 1, *", /「月」/],
    ["0 0 * * 8/2", /「周」/],
    ["0 0 31 2 *", /四年内不会触发：0 0 31 2 \*$/],
  ] as const) {
    assert.throws(() => nextCronAfter(expr, 0, "UTC"), { code: "invalid_input", message });
  }
  // A parsed rule is refused as well, with a marker in the message where the text would stand.
  assert.throws(() => nextCronAfter(parseCron("0 0 31 2 *"), 0, "UTC"), /\(已解析\)/);
});

test("a zone is a name or a fixed offset", () => {
  const winter = Date.parse("2026-01-15T00:00Z");
  const offsets = {
    "": 0,
    utc: 0,
    Z: 0,
    "-00:00": 0,
    "+0530": 330,
    " -8 ": -480,
    "UTC-0:30": -30,
    "Europe/London": 0,
    "America/St_Johns": -210,
  };
  // Strict equality tells -0 from 0, so "-00:00" has to give a plain 0.
  for (const [tz, offset] of Object.entries(offsets)) assert.equal(tzOffsetMinutes(tz, winter), offset, tz);
  for (const tz of [" Mars/Base", "+25:00"]) {
    // The name is reported as it was given, with its leading blank.
    assert.throws(() => tzOffsetMinutes(tz, winter), { message: `认不出这个时区：${tz}`, details: { tz } });
  }
});

test("a day begins at its first instant, also where midnight is skipped or repeated", () => {
  for (const [tz, month, day, expected] of [
    ["America/Santiago", 9, 6, "2026-09-06T04:00"],
    ["America/Santiago", 4, 5, "2026-04-05T04:00"],
    ["America/Havana", 11, 1, "2026-11-01T04:00"],
  ] as const) {
    // Santiago's 6 September starts at 01:00 local time, which is 04:00 UTC. Havana has two
    // midnights on 1 November, at 04:00 and 05:00 UTC, and the earlier counts.
    assert.equal(minuteOf(localMidnight({ year: 2026, month, day }, tz)), expected);
  }
});

test("the report week is the seven local days before today, across a clock change", () => {
  // In New York it is still 22:00 on Monday 9 March. The week has 167 hours, since its start lies
  // at -300 minutes and its end at -240.
  assert.deepEqual(reportWeek("2026-03-10T02:00:00Z", NEW_YORK), {
    start: "2026-03-02T05:00:00.000Z",
    end: "2026-03-09T04:00:00.000Z",
    from_date: "2026-03-02",
    to_date: "2026-03-08",
    mon_to_sun: true,
    offset_minutes: -240,
    tz: NEW_YORK,
  });
});

test("a market's zone comes from the table, else from the platform", () => {
  assert.deepEqual([" us ", "JP"].map(marketTimeZone), [NEW_YORK, "Asia/Tokyo"]);
  for (const country of ["USA", "", "QQ", undefined]) assert.equal(marketTimeZone(country), undefined);
  for (const zone of MARKET_ZONE.values()) assert.doesNotThrow(() => tzOffsetMinutes(zone, 0));
});

test("ids of one millisecond sort in the order of their making", () => {
  const randoms = [0.5, 0];
  const newId = makeIdFactory(
    () => randoms.shift() ?? 0,
    () => "2025-01-01T00:00:00.000Z",
  );
  // The counter, 001 and then 002, stands before the random digits. These fall from i00000 to
  // 000000, so without it the second id would sort first.
  assert.deepEqual([newId("sched"), newId("sched")], ["sched_0m5d4ruo0001i00000", "sched_0m5d4ruo0002000000"]);
});
