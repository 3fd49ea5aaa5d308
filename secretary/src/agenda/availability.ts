/*
 * Turns weekly rules of weekdays and clock times into minute windows for one local day, and tells
 * whether a period fits into one of them. Rules keep their text form and are parsed on each query:
 * windowOf reads both ends through parseHm, and windowsOn skips a rule that gives no window.
 * withinAvailability builds on windowsOn, so both work on the local day of the given offset.
 */
import { DAY_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import { type Period, startOfDay, weekdayOf } from "@plenvaro/work";

export interface AvailabilityRule {
  /** Monday is 1, Sunday 7. */
  days: number[];
  /** Local times: "9:00", "24:00". */
  from: string;
  to: string;
}

/** When a person can be met. */
export interface Availability {
  rules: AvailabilityRule[];
  default_minutes: number;
  max_meetings_per_day?: number;
}

export interface AvailabilityPatch {
  rules?: AvailabilityRule[] | undefined;
  default_minutes?: number | undefined;
  /** `null` lifts the limit. */
  max_meetings_per_day?: number | null | undefined;
}

/** In minutes after local midnight. */
interface Window {
  from: number;
  to: number;
}

const WORKDAYS = [1, 2, 3, 4, 5];

export const DEFAULT_AVAILABILITY: Readonly<Availability> = {
  rules: [
    { days: WORKDAYS, from: "9:00", to: "12:00" },
    { days: WORKDAYS, from: "13:00", to: "18:00" },
  ],
  default_minutes: 30,
};

/** Shares nothing with its arguments. */
export function mergeAvailability(previous: Availability, patch: AvailabilityPatch = {}): Availability {
  const { rules = previous.rules, default_minutes = previous.default_minutes } = patch;
  // A default replaces `undefined` but not `null`. So `null` reaches the typeof check and leaves
  // the key out, while a patch without the member keeps the previous limit.
  const { max_meetings_per_day = previous.max_meetings_per_day } = patch;
  return {
    rules: rules.map(({ days, from, to }) => ({ days: [...days], from, to })),
    default_minutes,
    ...(typeof max_meetings_per_day === "number" && { max_meetings_per_day }),
  };
}

/** Minutes after midnight, up to those of "24:00". */
export function parseHm(text: string): number | undefined {
  const match = /^(\d{1,2}):([0-5]\d)$/.exec(text.trim());
  // Text that doesn't match becomes Infinity and fails the next comparison, as "24:01" does with
  // 1441. "24:00" gives 1440 and passes.
  const minutes = match ? Number(match[1]) * 60 + Number(match[2]) : Infinity;
  return minutes <= DAY_MS / MINUTE_MS ? minutes : undefined;
}

export function isUsableRule(rule: AvailabilityRule): boolean {
  return windowOf(rule) !== undefined;
}

/** Of the local day in which that moment lies. */
export function windowsOn({ rules }: Availability, ms: number, offset: number): Window[] {
  const weekday = weekdayOf(ms, offset) + 1;
  return rules.filter(({ days }) => days.includes(weekday)).flatMap((rule) => windowOf(rule) ?? []);
}

/** Inside one single rule, and so never across midnight. */
export function withinAvailability(slot: Period, availability: Availability, offset: number): boolean {
  const [start, end] = [Date.parse(slot.start), Date.parse(slot.end)];
  const midnight = startOfDay(start, offset);
  // The negated form also turns down NaN from a time that can't be parsed. An end exactly at the
  // next midnight passes, for windows up to "24:00".
  if (!(end > start) || end > midnight + DAY_MS) return false;
  const minuteOf = (ms: number) => Math.round((ms - midnight) / MINUTE_MS);
  return windowsOn(availability, start, offset).some(({ from, to }) => from <= minuteOf(start) && to >= minuteOf(end));
}

function windowOf(rule: AvailabilityRule): Window | undefined {
  const [from, to] = [parseHm(rule.from), parseHm(rule.to)];
  // Compared with `undefined` because midnight is 0. A rule from "22:00" to "2:00" gives no
  // window.
  return from !== undefined && to !== undefined && to > from ? { from, to } : undefined;
}
