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

/**
 * Visits the occurrences from the start of a period on. BYSETPOS is applied here: the library answers the first day
 * for a position before a short period's beginning, and lists twice what two positions select.
 */
function expand(rule: PreparedRRule, anchor: number, visit: Visitor): void {
  const { setPositions } = rule;
  if (setPositions === undefined) return listCandidates(rule, anchor, visit);
  const positions = new Set(setPositions);
  let period = anchor;
  let candidates: number[] = [];
  const visitPeriod = (): boolean =>
    candidates.filter((_, place) => positions.has(place + 1) || positions.has(place - candidates.length)).every(visit);
  let goesOn = true;
  listCandidates(rule, anchor, (wall) => {
    const itsPeriod = periodStart(rule, wall);
    if (itsPeriod !== period) {
      goesOn = visitPeriod();
      period = itsPeriod;
      candidates = [];
    }
    candidates.push(wall);
    return goesOn;
  });
  if (goesOn) visitPeriod();
}

function listCandidates({ frequency, interval, recurrence }: PreparedRRule, anchor: number, visit: Visitor): void {
  if (isSubDaily(frequency)) {
    let wall = anchor;
    while (wall <= LAST_RRULE_WALL_MS && visit(wall)) wall += interval * STEP_MS[frequency];
    return;
  }
  const { RRule } = loadLibrary();
  const shift = anchor < FIRST_LIBRARY_WALL_MS ? CYCLE_MS : 0;
  const options = { ...RRule.parseString(recurrence), dtstart: new Date(anchor + shift) };
  new RRule(options, true).all((date) => visit(date.getTime() - shift));
}
