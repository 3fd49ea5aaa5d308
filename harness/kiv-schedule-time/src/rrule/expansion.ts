import { createLazyRequire } from "@quorvane-ai/kiv-lazy-require";
import type * as Library from "rrule";
import { DAY_MS, MAX_FOUR_DIGIT_YEAR_MS } from "../instant.ts";
import { isSubDaily } from "./parts.ts";
import type { PreparedRRule } from "./prepare.ts";
import { CYCLE_MS } from "./wall-time.ts";

export const LAST_RRULE_WALL_MS = MAX_FOUR_DIGIT_YEAR_MS;

const loadLibrary = createLazyRequire<typeof Library>("rrule", import.meta.url);
const STEP_MS = { MINUTELY: 60_000, HOURLY: 3_600_000 };
/** The library takes years below 100 for the 1900s. */
const FIRST_LIBRARY_WALL_MS = Date.UTC(100, 0, 1);

/** Answers whether the walk goes on. */
type Visitor = (wall: number) => boolean;

/** Visits the rule's wall times from `fromWall` on, ascending, whether or not they exist in its zone. */
export function walkWalls(rule: PreparedRRule, fromWall: number, visit: Visitor): void {
  const first = Math.max(fromWall, rule.start);
  if (first > LAST_RRULE_WALL_MS) return;
  expand(rule, periodStart(rule, first), (wall) => wall < first || visit(wall));
}

/**
 * Whether any period has an occurrence. The library can't be stopped while it finds none, and needs seconds to reach
 * the year 9999, so it is started at the last like place of the calendar that leaves one whole repetition.
 */
export function hasCandidate(rule: PreparedRRule): boolean {
  if (isSubDaily(rule.frequency)) return true;
  const first = periodStart(rule, rule.start);
  const year = new Date(first).getUTCFullYear();
  const repetitionYears = (400 * rule.invalidRunLimit) / CYCLE_MS;
  const cycles = Math.max(0, Math.floor((9999 - year - repetitionYears - 1) / 400));
  const shift = cycles * CYCLE_MS;
  let isFound = false;
  expand({ ...rule, start: rule.start + shift }, first + shift, () => {
    isFound = true;
    return false;
  });
  return isFound;
}

/** Where the last period begins that the interval selects at or before `wall`. */
function periodStart({ frequency, interval, start, weekStart }: PreparedRRule, wall: number): number {
  const aligned = (place: (wall: number) => number, step: number): number =>
    place(start) + Math.floor((place(wall) - place(start)) / step) * step;
  const dayOf = (time: number): number => Math.floor(time / DAY_MS);
  const weekOf = (time: number): number => dayOf(time) - ((new Date(time).getUTCDay() - weekStart + 7) % 7);
  const yearOf = (time: number): number => new Date(time).getUTCFullYear();
  const monthOf = (time: number): number => yearOf(time) * 12 + new Date(time).getUTCMonth();
  switch (frequency) {
    case "MINUTELY":
    case "HOURLY":
      return aligned((time) => time, interval * STEP_MS[frequency]);
    case "DAILY":
      return aligned(dayOf, interval) * DAY_MS;
    case "WEEKLY":
      return aligned(weekOf, 7 * interval) * DAY_MS;
    case "MONTHLY":
      return new Date(0).setUTCFullYear(0, aligned(monthOf, interval));
    case "YEARLY":
      return new Date(0).setUTCFullYear(aligned(yearOf, interval));
  }
}

/** Visits the occurrences from the start of a period on. */
function expand(rule: PreparedRRule, anchor: number, visit: Visitor): void {
  const { frequency, interval, timesOfDay, setPositions } = rule;
  if (isSubDaily(frequency)) {
    let wall = anchor;
    while (wall <= LAST_RRULE_WALL_MS && visit(wall)) wall += interval * STEP_MS[frequency];
  } else if (setPositions === undefined) {
    listDays(rule, anchor, (day) => timesOfDay.every((time) => visit(day + time)));
  } else {
    listPeriods(rule, anchor, (days) => selected(days, timesOfDay, setPositions).every(visit));
  }
}

/**
 * BYSETPOS is applied here: the library answers the first day for a position before a short period's beginning, and
 * lists twice what two positions select. Counting, and not listing, keeps centuries without a match cheap.
 */
function selected(days: readonly number[], times: readonly number[], positions: readonly number[]): number[] {
  const places = positions.map((position) => (position > 0 ? position - 1 : days.length * times.length + position));
  return [...new Set(places)]
    .sort((a, b) => a - b)
    .flatMap((place) => {
      const day = days[Math.floor(place / times.length)];
      const time = times[place % times.length];
      return day === undefined || time === undefined ? [] : day + time;
    });
}

function listPeriods(rule: PreparedRRule, anchor: number, visit: (days: readonly number[]) => boolean): void {
  let period = anchor;
  let days: number[] = [];
  let goesOn = true;
  listDays(rule, anchor, (day) => {
    const itsPeriod = periodStart(rule, day);
    if (itsPeriod !== period) {
      goesOn = visit(days);
      period = itsPeriod;
      days = [];
    }
    days.push(day);
    return goesOn;
  });
  if (goesOn) visit(days);
}

/** Each day comes as its midnight, since the anchor is one. */
function listDays({ recurrence }: PreparedRRule, anchor: number, visit: Visitor): void {
  const { RRule } = loadLibrary();
  const shift = anchor < FIRST_LIBRARY_WALL_MS ? CYCLE_MS : 0;
  const options = { ...RRule.parseString(recurrence), dtstart: new Date(anchor + shift) };
  new RRule(options, true).all((date) => visit(date.getTime() - shift));
}
