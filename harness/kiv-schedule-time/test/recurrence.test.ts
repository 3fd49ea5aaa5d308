/*
 * Exercises cron and RRULE rules through the interface they share: a parse result, and the `next`
 * and `resolve` of the rule inside it. The helpers unwrap an accepted result, chain `next` calls
 * into a list, and build the two-line RRULE text. The tables then cover canonical cron text,
 * occurrences around clock changes, missed occurrences and refusals. Rows are parsed while their
 * table is built, but a refusal fails a test only where its result is unwrapped or matched.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { CronExpressionParser } from "cron-parser";
import { Cron, type Recurrence, type RecurrenceResult, RRule } from "../src/index.ts";

function ruleOf(result: RecurrenceResult): Recurrence {
  // `assert.fail` never returns, which narrows the result to the accepted kind below.
  if (result.kind === "rejected") assert.fail(result.detail);
  return result.rule;
}

function following(rule: Recurrence, after: string, most: number): string[] {
  // Each answer becomes the next `after`, so this relies on `next` being strictly later than its
  // argument. The chain stops after `most` answers or when the rule ends.
  const next = most > 0 ? rule.next(Date.parse(after)) : undefined;
  return next === undefined ? [] : [next, ...following(rule, next, most - 1)];
}

/**
 * `start` follows DTSTART directly, so it has to bring its own ":" or ";TZID=...:".
 */
const rrule = (start: string, parts: string) => RRule.parse(`DTSTART${start}\nRRULE:${parts}`);
const BERLIN = ";TZID=Europe/Berlin:";

test("cron has one canonical text, and the targets that another parser finds", () => {
  for (const [written, canonical] of [
    ["0,15,30,45 * * * *", "0-45/15 * * * *"],
    ["*/15,7 1,2,5,9 * * *", "*/15,7 1-2,5,9 * * *"],
    ["1,5  9 * * 1-5", "1-5/4 9 * * 1-5"],
    ["0 0 1 * 7", "0 0 1 * 0"],
    ["30 6 29 2 *", "30 6 29 2 *"],
    ["0 12 * */5 */2", "0 12 * */5 */2"],
  ] as const) {
    const rule = ruleOf(Cron.parse(written, "Asia/Shanghai"));
    assert.equal(rule.expression, canonical);
    // The canonical text must parse to itself, and in another zone, which shows that the zone has
    // no part in it.
    assert.equal(ruleOf(Cron.parse(canonical, "UTC")).expression, canonical);
    const currentDate = "2025-01-01T00:00:00Z";
    const expected = CronExpressionParser.parse(written, { currentDate, tz: "Asia/Shanghai" }).take(12);
    assert.deepEqual(
      following(rule, currentDate, 12),
      expected.map((date) => date.toISOString()),
      written,
    );
  }
});

test("a rule gives its occurrences, skips a gap, and fires once in an overlap", () => {
  // Expected times are in UTC. Berlin skips 02:30 on 30 March 2025, so that day is missing, and
  // with COUNT=2 it uses up none of the count. On 26 October 02:30 comes twice, and only the
  // first, 00:30 UTC, fires; the hourly rule therefore jumps to 02:30 UTC. BYSETPOS=-5 finds only
  // months with five Mondays. BYSETPOS=1,4 takes the first and last of 09:00, 09:30, 17:00 and
  // 17:30, although the hours are written as 17,9.
  const cases: [RecurrenceResult, after: string, expected: string][] = [
    [Cron.parse("0 0 */2 * 1", "UTC"), "2025-01-01", "2025-01-13T00:00 2025-01-27T00:00 2025-02-03T00:00"],
    [Cron.parse("30 2 * * *", "Europe/Berlin"), "2025-03-29", "2025-03-29T01:30 2025-03-31T00:30 2025-04-01T00:30"],
    [Cron.parse("30 2 * * *", "Europe/Berlin"), "2025-10-25", "2025-10-25T00:30 2025-10-26T00:30 2025-10-27T01:30"],
    [Cron.parse("0 0 31 2 *", "UTC"), "2025-01-01", ""],
    [rrule(`${BERLIN}20250329T023000`, "FREQ=DAILY;COUNT=2"), "2025-01-01", "2025-03-29T01:30 2025-03-31T00:30"],
    [
      rrule(`${BERLIN}20250101T003000`, "FREQ=HOURLY"),
      "2025-10-26",
      "2025-10-26T00:30 2025-10-26T02:30 2025-10-26T03:30",
    ],
    [
      rrule(":20250131T090000Z", "FREQ=MONTHLY;UNTIL=20250331T090000Z"),
      "2025-01-01",
      "2025-01-31T09:00 2025-03-31T09:00",
    ],
    [rrule(":20240229T090000Z", "FREQ=YEARLY"), "2095-01-01", "2096-02-29T09:00 2104-02-29T09:00 2108-02-29T09:00"],
    [
      rrule(":20250101T090000Z", "FREQ=WEEKLY;INTERVAL=2;BYDAY=MO,FR"),
      "2024-01-01",
      "2025-01-03T09:00 2025-01-13T09:00 2025-01-17T09:00",
    ],
    [rrule(":01000101T090000Z", "FREQ=WEEKLY;COUNT=2"), "0001-01-01", "0100-01-01T09:00 0100-01-08T09:00"],
    [
      rrule(":20250101T090000Z", "FREQ=MONTHLY;BYDAY=MO,TU,WE,TH,FR;BYSETPOS=-1"),
      "2025-05-01",
      "2025-05-30T09:00 2025-06-30T09:00 2025-07-31T09:00",
    ],
    [
      rrule(":20250101T090000Z", "FREQ=MONTHLY;BYDAY=MO;BYSETPOS=-5"),
      "2025-01-01",
      "2025-03-03T09:00 2025-06-02T09:00 2025-09-01T09:00",
    ],
    [
      rrule(":20250101T000000Z", "FREQ=DAILY;BYHOUR=17,9;BYMINUTE=0,30;BYSECOND=0;BYSETPOS=1,4"),
      "2025-01-01",
      "2025-01-01T09:00 2025-01-01T17:30 2025-01-02T09:00",
    ],
    [rrule(":20250101T090000Z", "FREQ=YEARLY;BYMONTH=2;BYMONTHDAY=30"), "2025-01-01", ""],
    [rrule(":20250101T090000Z", "FREQ=DAILY;INTERVAL=9007199254740991"), "2025-01-01", "2025-01-01T09:00"],
    [rrule(":20250101T090000Z", "FREQ=YEARLY;INTERVAL=9007199254740991"), "2025-01-01", "2025-01-01T09:00"],
  ];
  for (const [result, after, expected] of cases) {
    const rule = ruleOf(result);
    // Asks for three and compares to the minute. A row that lists fewer also shows that the rule
    // ends there.
    const found = following(rule, `${after}T00:00:00Z`, 3).map((instant) => instant.slice(0, 16));
    assert.equal(found.join(" "), expected, rule.expression);
  }
});

test("occurrences that were missed collapse into the latest", () => {
  const saved = "2020-01-01T09:00:00.000Z";
  // The last two rules are over by the time of the decision, so they have no next. UNTIL falls at
  // midnight on 10 January, before that day's 09:00, which leaves 9 January as the latest.
  const cases: [RecurrenceResult, occurrenceAt: string, next?: string][] = [
    [Cron.parse("* * * * *", "UTC"), "2025-06-15T12:34:00.000Z", "2025-06-15T12:35:00.000Z"],
    [Cron.parse("0 9 1 * *", "UTC"), "2025-06-01T09:00:00.000Z", "2025-07-01T09:00:00.000Z"],
    [rrule(":20200101T090000Z", "FREQ=MINUTELY"), "2025-06-15T12:34:00.000Z", "2025-06-15T12:35:00.000Z"],
    [rrule(":20200101T090000Z", "FREQ=YEARLY"), "2025-01-01T09:00:00.000Z", "2026-01-01T09:00:00.000Z"],
    [rrule(":20200101T090000Z", "FREQ=DAILY;COUNT=3"), "2020-01-03T09:00:00.000Z"],
    [rrule(":20200101T090000Z", "FREQ=DAILY;UNTIL=20200110T000000Z"), "2020-01-09T09:00:00.000Z"],
  ];
  for (const [result, occurrenceAt, next] of cases) {
    const rule = ruleOf(result);
    // The key is left out when there is no next, because the strict `deepEqual` tells an undefined
    // property from an absent one.
    const expected = { occurrenceAt, ...(next && { nextScheduledAt: next }) };
    assert.deepEqual(rule.resolve(saved, Date.parse("2025-06-15T12:34:56Z")), expected, rule.expression);
    // A decision earlier than the saved target is an error of the caller, not an empty answer.
    assert.throws(() => rule.resolve(saved, Date.parse(saved) - 1), RangeError);
  }
});

test("a rule that is malformed, too dense or in no zone is refused", () => {
  const start = ":20250101T090000Z";
  // The CRLF endings, blank line and padding must disappear from the expression. The rule has one
  // candidate a day, so BYSETPOS=1 selects nothing: it is accepted by default and refused with the
  // option.
  const ineffective = `DTSTART${start}\r\n\r\n RRULE:FREQ=DAILY;BYSETPOS=1 `;
  assert.equal(ruleOf(RRule.parse(ineffective)).expression, `DTSTART${start}\nRRULE:FREQ=DAILY;BYSETPOS=1`);
  // Each pattern is matched against the reason followed by the detail. The 1696 in the last row is
  // 4 weekdays × 53 weeks × 8 times of day, more than the 1440 of `MAX_PERIOD_CANDIDATES`.
  const cases: [RecurrenceResult, RegExp][] = [
    [Cron.parse("* * * *", "UTC"), /^syntax .*five/],
    [Cron.parse("60 * * * *", "UTC"), /^syntax cron minute/],
    [RRule.parse(ineffective, { rejectIneffectiveSetPositions: true }), /^syntax BYSETPOS has no effect/],
    [rrule(":20250101T090000", "FREQ=DAILY"), /^syntax DTSTART must use/],
    [rrule(":00991231T090000Z", "FREQ=DAILY"), /^syntax .*0100/],
    [rrule(`${BERLIN}20250330T023000`, "FREQ=DAILY"), /^syntax .*real local/],
    [rrule(";TZID=Mars/Olympus:20250101T090000", "FREQ=DAILY"), /^time_zone/],
    [rrule(start, "FREQ=DAILY;INTERVAL="), /^syntax .*non-empty and unique/],
    [rrule(start, "FREQ=MONTHLY;BYDAY=1MO,+1MO"), /^syntax BYDAY values must be unique/],
    [rrule(start, "FREQ=MONTHLY;BYDAY=1MO,FR"), /^syntax BYDAY cannot mix/],
    [rrule(start, "FREQ=MONTHLY;BYMONTHDAY=0"), /^syntax .*-31 to 31, excluding 0/],
    [rrule(start, "FREQ=HOURLY;INTERVAL=2;BYHOUR=1"), /^syntax .*no BY parts/],
    [rrule(start, "FREQ=SECONDLY"), /^density/],
    [rrule(start, "FREQ=DAILY;BYSECOND=0,30"), /^density/],
    [rrule(start, "FREQ=YEARLY;BYDAY=MO,TU,WE,TH;BYHOUR=1,2,3,4;BYMINUTE=0,30"), /^density .*1696/],
  ];
  for (const [result, expected] of cases) {
    // An accepted rule yields "accepted", which none of the patterns match, so it fails too.
    assert.match(result.kind === "rejected" ? `${result.reason} ${result.detail}` : "accepted", expected);
  }
});
