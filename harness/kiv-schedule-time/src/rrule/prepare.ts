/*
 * Turns a DTSTART line and an RRULE line into the one object that the search for occurrences works
 * from, or throws. The parts are read twice: as written, to check how they combine, and again with
 * what DTSTART implies filled in, to check the cost and derive the days and times. The result
 * keeps days and times apart: `recurrence` names only days, `timesOfDay` holds the times, and the
 * count, limit and set positions travel beside them.
 */
import { MAX_FOUR_DIGIT_YEAR_MS } from "../instant.ts";
import { recurrenceZone, syntaxError } from "../recurrence.ts";
import { checkCombination, checkCost } from "./checks.ts";
import { DAY_CODES, type Frequency, isSubDaily, type Parts, readValues, type RuleValues, splitParts } from "./parts.ts";
import { CYCLE_MS, instantOf, parseBasicDateTime } from "./wall-time.ts";

export interface PreparedRRule extends Pick<RuleValues, "frequency" | "interval" | "weekStart" | "count"> {
  readonly normalized: string;
  readonly timeZone: string;
  /** The wall time of DTSTART. */
  readonly start: number;
  /** The last instant that may be an occurrence. */
  readonly limit: number;
  /** The RRULE line that lists the candidates' days. It leaves none to DTSTART, so it can restart at any period. */
  readonly recurrence: string;
  /** The candidates of each such day, ascending, in milliseconds since its midnight. */
  readonly timesOfDay: readonly number[];
  /** BYSETPOS: which candidates of each period are occurrences. */
  readonly setPositions: readonly number[] | undefined;
  /** The time after which the calendar and the rule's interval repeat together. */
  readonly invalidRunLimit: number;
}

/**
 * How many periods of each frequency fill one `CYCLE_MS`. For example, 146,097 days are exactly
 * 20,871 weeks, or 3,506,328 hours.
 */
const CYCLE_PERIODS: Readonly<Record<Frequency, number>> = {
  YEARLY: 400,
  MONTHLY: 4800,
  WEEKLY: 20_871,
  DAILY: 146_097,
  HOURLY: 3_506_328,
  MINUTELY: 210_379_680,
};

const UTC_START = /^DTSTART:(\d{8}T\d{6})Z$/;
const ZONED_START = /^DTSTART;TZID=([^:;]+):(\d{8}T\d{6})$/;

export function prepareRRule(text: string, rejectIneffectiveSetPositions: boolean): PreparedRRule {
  // Blank lines become an empty array and vanish. `trim` also takes the "\r" of a CRLF ending.
  const lines = text.split("\n").flatMap((line) => line.trim() || []);
  const [startLine, ruleLine] = lines;
  if (lines.length !== 2 || !startLine?.startsWith("DTSTART") || !ruleLine?.startsWith("RRULE:")) {
    throw syntaxError("rrule must contain one DTSTART line followed by one RRULE line.");
  }
  const { timeZone, start } = readStart(startLine);
  const given = splitParts(ruleLine.slice("RRULE:".length));
  const values = readValues(given);
  // Runs on the parts as written, so that a default added below isn't taken for a part of the
  // rule.
  checkCombination(values);
  const { frequency, interval, weekStart, count, until } = values;

  const pinned = new Map([...given, ...startDefaults(given, frequency, new Date(start))]);
  const pinnedValues = readValues(pinned);
  checkCost(pinnedValues, rejectIneffectiveSetPositions);
  // `invalidRunLimit` is the least common multiple of interval and cycle, as time. A yearly rule
  // with INTERVAL=3 shares no factor with 400 and needs 3 cycles, or 1200 years; with INTERVAL=4
  // one cycle is enough.
  return {
    normalized: lines.join("\n"),
    timeZone,
    start,
    frequency,
    interval,
    weekStart,
    count,
    limit: until ?? MAX_FOUR_DIGIT_YEAR_MS,
    recurrence: dayLine(pinned),
    timesOfDay: timesOfDay(pinnedValues),
    setPositions: values.lists.BYSETPOS,
    invalidRunLimit: CYCLE_MS * (interval / gcd(interval, CYCLE_PERIODS[frequency])),
  };
}

function readStart(line: string): { timeZone: string; start: number } {
  const [, zone, local] = ZONED_START.exec(line) ?? [];
  const dateTime = local ?? UTC_START.exec(line)?.[1];
  if (dateTime === undefined) {
    throw syntaxError("DTSTART must use UTC with Z or a local date-time with an explicit TZID.");
  }
  const timeZone = zone === undefined ? "UTC" : recurrenceZone(zone, "TZID");
  const start = parseBasicDateTime(dateTime);
  if (start === undefined)
    throw syntaxError("DTSTART must be a real calendar date and time in years 0100 through 9999.");
  // The check above knows no zone. 02:30 on 30 March 2025 is a real time, but clocks in
  // Europe/Berlin skip it.
  if (instantOf(start, timeZone) === undefined) {
    throw syntaxError("DTSTART must be a real local date and time in its time zone.");
  }
  return { timeZone, start };
}

/** The parts that a rule leaves to DTSTART, written out. */
function startDefaults(given: Parts, frequency: Frequency, start: Date): [string, string][] {
  // The grid of such a rule runs from DTSTART itself, so its `timesOfDay` stays empty.
  if (isSubDaily(frequency)) return [];
  const defaults: [string, unknown][] = [
    ["BYHOUR", start.getUTCHours()],
    ["BYMINUTE", start.getUTCMinutes()],
    ["BYSECOND", start.getUTCSeconds()],
  ];
  // One part that picks days turns off all day defaults. BYMONTH isn't among them, so
  // FREQ=YEARLY;BYMONTH=2 still takes its day of the month from DTSTART.
  if (!["BYDAY", "BYMONTHDAY", "BYYEARDAY", "BYWEEKNO"].some((key) => given.has(key))) {
    if (frequency === "WEEKLY") defaults.push(["BYDAY", DAY_CODES[start.getUTCDay()]]);
    if (frequency === "MONTHLY" || frequency === "YEARLY") defaults.push(["BYMONTHDAY", start.getUTCDate()]);
    if (frequency === "YEARLY") defaults.push(["BYMONTH", start.getUTCMonth() + 1]);
  }
  return defaults.filter(([key]) => !given.has(key)).map(([key, value]) => [key, String(value)]);
}

function dayLine(pinned: Parts): string {
  const parts = new Map(pinned);
  // These parts are applied outside the day line, through `count`, `limit`, `setPositions` and
  // `timesOfDay`.
  for (const key of ["COUNT", "UNTIL", "BYSETPOS", "BYHOUR", "BYMINUTE", "BYSECOND"]) parts.delete(key);
  return `RRULE:${[...parts].map(([key, value]) => `${key}=${value}`).join(";")}`;
}

function timesOfDay({ lists: { BYHOUR = [], BYMINUTE = [], BYSECOND = [] } }: RuleValues): number[] {
  const minutes = BYHOUR.flatMap((hour) => BYMINUTE.map((minute) => hour * 60 + minute));
  // The lists keep their written order, so the sort is what makes the times ascend: hours 17,9
  // with minutes 0,30 give 09:00, 09:30, 17:00, 17:30.
  return minutes.flatMap((minute) => BYSECOND.map((second) => (minute * 60 + second) * 1000)).sort((a, b) => a - b);
}

function gcd(a: number, b: number): number {
  return b === 0 ? a : gcd(b, a % b);
}
