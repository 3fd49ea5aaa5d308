/*
 * Turns the text after "RRULE:" into typed values, and throws on the first part that can't be
 * read. `splitParts` cuts the text into supported keys with raw values, and `readValues` hands
 * each raw value to the reader for its key. The steps are separate so that a caller can add parts
 * to the map in between and read it again. Each part is judged alone here, and whether parts fit
 * together is left to the caller.
 */
import { RecurrenceInputError, syntaxError } from "../recurrence.ts";
import { parseBasicDateTime } from "./wall-time.ts";

/**
 * A rule with COUNT is walked from DTSTART for each question asked of it, so this bounds how many
 * occurrences such a walk can pass.
 */
export const MAX_RRULE_COUNT = 1000;
/** Every minute of a day. */
export const MAX_PERIOD_CANDIDATES = 1440;

const FREQUENCIES = ["MINUTELY", "HOURLY", "DAILY", "WEEKLY", "MONTHLY", "YEARLY"] as const;
export type Frequency = (typeof FREQUENCIES)[number];

/** In the order of `Date.getUTCDay`. */
export const DAY_CODES = ["SU", "MO", "TU", "WE", "TH", "FR", "SA"];

/** A range that reaches below 0 counts from the end there, and has no 0. */
const LIST_RANGES = [
  ["BYMONTH", 1, 12],
  ["BYWEEKNO", -53, 53],
  ["BYYEARDAY", -366, 366],
  ["BYMONTHDAY", -31, 31],
  ["BYHOUR", 0, 23],
  ["BYMINUTE", 0, 59],
  ["BYSECOND", 0, 59],
  ["BYSETPOS", -MAX_PERIOD_CANDIDATES, MAX_PERIOD_CANDIDATES],
] as const;
export type ListName = (typeof LIST_RANGES)[number][0];

/**
 * A row added to `LIST_RANGES` is accepted here and read in `readValues` without further change.
 */
const SUPPORTED = ["FREQ", "INTERVAL", "COUNT", "UNTIL", "WKST", ...LIST_RANGES.map(([name]) => name), "BYDAY"];
const SELECTOR = /^([+-]?\d{1,2})?(MO|TU|WE|TH|FR|SA|SU)$/;

/** The KEY=VALUE pairs of an RRULE line, in their order. */
export type Parts = ReadonlyMap<string, string>;

export interface ByDaySummary {
  readonly entries: number;
  /** How many of the entries are like "2MO". */
  readonly ordinals: number;
  /**
   * By magnitude, so "-2FR" counts as 2. It is 0 when no entry has an ordinal.
   */
  readonly largestOrdinal: number;
}

export interface RuleValues {
  readonly frequency: Frequency;
  readonly interval: number;
  readonly count: number | undefined;
  /**
   * In milliseconds. UNTIL must be in UTC, so its wall time is also the instant.
   */
  readonly until: number | undefined;
  /** A place in `DAY_CODES`. */
  readonly weekStart: number;
  /**
   * A list that the rule doesn't give has no key here. A list that is present has at least one
   * value.
   */
  readonly lists: Partial<Record<ListName, readonly number[]>>;
  readonly byDay: ByDaySummary | undefined;
}

export function splitParts(text: string): Parts {
  const parts = new Map<string, string>();
  for (const part of text.split(";")) {
    // The key ends at the first "=". A part that doesn't match, such as "INTERVAL=" or the empty
    // one after a trailing ";", leaves both names undefined.
    const [, key, value] = /^([^=]+)=(.+)$/s.exec(part) ?? [];
    if (key === undefined || value === undefined || parts.has(key)) {
      throw syntaxError("RRULE fields must be non-empty and unique.");
    }
    if (!SUPPORTED.includes(key)) throw syntaxError(`RRULE supports only ${SUPPORTED.join(", ")}.`);
    parts.set(key, value);
  }
  return parts;
}

export function readValues(parts: Parts): RuleValues {
  const optional = <T>(key: string, read: (text: string) => T): T | undefined => {
    const text = parts.get(key);
    return text === undefined ? undefined : read(text);
  };
  // For `lists`, `flatMap` strips one level of array: a given list adds one name and values pair,
  // and an absent one adds nothing.
  return {
    frequency: readFrequency(parts.get("FREQ")),
    interval: optional("INTERVAL", readInterval) ?? 1,
    count: optional("COUNT", readCount),
    until: optional("UNTIL", readUntil),
    weekStart: readWeekStart(parts.get("WKST") ?? "MO"),
    lists: Object.fromEntries(
      LIST_RANGES.flatMap(
        ([name, min, max]) => optional(name, (text) => [[name, readList(name, text, min, max)]]) ?? [],
      ),
    ) as RuleValues["lists"],
    byDay: optional("BYDAY", readByDay),
  };
}

/** Such a rule is a plain grid of wall times, without BY parts. */
export function isSubDaily(frequency: Frequency): frequency is "MINUTELY" | "HOURLY" {
  return frequency === "MINUTELY" || frequency === "HOURLY";
}

function readFrequency(text: string | undefined): Frequency {
  if (text === undefined) throw syntaxError("RRULE must contain FREQ.");
  // Known but too frequent, so it gets the reason "density" and not a syntax error.
  if (text === "SECONDLY") {
    const message = "FREQ=SECONDLY is not supported; occurrences must be at least 60 seconds apart.";
    throw new RecurrenceInputError("density", message);
  }
  const frequency = FREQUENCIES.find((known) => known === text);
  if (frequency === undefined) throw syntaxError("FREQ must be MINUTELY, HOURLY, DAILY, WEEKLY, MONTHLY, or YEARLY.");
  return frequency;
}

function readInterval(text: string): number {
  if (isIntegerIn(text, 1, Number.MAX_SAFE_INTEGER)) return Number(text);
  throw syntaxError("INTERVAL must be a positive safe integer.");
}

function readCount(text: string): number {
  if (isIntegerIn(text, 1, MAX_RRULE_COUNT)) return Number(text);
  throw syntaxError(`COUNT must be an integer from 1 to ${MAX_RRULE_COUNT}; use UNTIL for a longer finite recurrence.`);
}

function readUntil(text: string): number {
  const until = text.endsWith("Z") ? parseBasicDateTime(text.slice(0, -1)) : undefined;
  if (until === undefined) throw syntaxError("UNTIL must be a real UTC date and time in the form YYYYMMDDTHHMMSSZ.");
  return until;
}

function readWeekStart(text: string): number {
  if (DAY_CODES.includes(text)) return DAY_CODES.indexOf(text);
  throw syntaxError("WKST must be MO, TU, WE, TH, FR, SA, or SU.");
}

function readList(name: ListName, text: string, min: number, max: number): number[] {
  const items = text.split(",");
  if (!items.every((item) => isIntegerIn(item, min, max))) {
    throw syntaxError(`${name} values must be integers from ${min} to ${max}${min < 0 ? ", excluding 0" : ""}.`);
  }
  const values = items.map(Number);
  // Compares numbers, not text, so "1,01" is a duplicate.
  if (new Set(values).size < values.length) throw syntaxError(`${name} values must be unique.`);
  return values;
}

function readByDay(text: string): ByDaySummary {
  const selectors = text.split(",").map((selector) => {
    const [, ordinal, day] = SELECTOR.exec(selector) ?? [];
    if (day === undefined || (ordinal !== undefined && !isIntegerIn(ordinal, -53, 53))) {
      throw syntaxError("BYDAY contains an invalid weekday selector.");
    }
    // A plain weekday gets ordinal 0, which can't be written, because "0MO" is refused above.
    return { ordinal: Number(ordinal ?? 0), day };
  });
  // `Number` has dropped the plus sign, so "1MO" and "+1MO" collide, while "MO" becomes "0MO" and
  // stays apart.
  if (new Set(selectors.map(({ ordinal, day }) => `${ordinal}${day}`)).size < selectors.length) {
    throw syntaxError("BYDAY values must be unique.");
  }
  const ordinals = selectors.map(({ ordinal }) => Math.abs(ordinal)).filter((ordinal) => ordinal !== 0);
  // The leading 0 matters when there are no ordinals: `Math.max()` of nothing is -Infinity.
  return { entries: selectors.length, ordinals: ordinals.length, largestOrdinal: Math.max(0, ...ordinals) };
}

function isIntegerIn(text: string, min: number, max: number): boolean {
  const value = Number(text);
  // The pattern is needed because `Number` also reads "1e3", "0x10" and padded text. A sign is
  // allowed only where the range goes below 0, so "+5" suits BYMONTHDAY but not BYHOUR.
  const isWellFormed = min < 0 ? /^[+-]?\d+$/.test(text) && value !== 0 : /^\d+$/.test(text);
  return isWellFormed && value >= min && value <= max;
}
