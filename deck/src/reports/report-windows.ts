import type { QueryContext } from "../blocks/query-context.ts";
import { DAY, localDate, startOfDay, type TimeWindow } from "../blocks/windows.ts";

export const RANGE_DAYS = { "7d": 7, "30d": 30, "90d": 90 } as const;
export type ReportRange = keyof typeof RANGE_DAYS;

const WEEK = 7 * DAY;

export interface ReportWindows {
  range: ReportRange;
  days: number;
  current: TimeWindow;
  /** As long as `current`, and just before it. */
  previous: TimeWindow;
  /** The days of `current`, oldest first. */
  daily: TimeWindow[];
  previousDaily: TimeWindow[];
}

type LocalTime = Pick<QueryContext, "now" | "tz_offset_minutes">;

/** Whole local days that end with yesterday: the running day would make every comparison look bad. */
export function reportWindows(range: ReportRange, now: string, tzOffsetMinutes: number): ReportWindows {
  const today = startOfDay(Date.parse(now), tzOffsetMinutes);
  const days = RANGE_DAYS[range];
  const from = today - days * DAY;
  return {
    range,
    days,
    current: { from, to: today },
    previous: { from: from - days * DAY, to: from },
    daily: daysBefore(today, days),
    previousDaily: daysBefore(from, days),
  };
}

/** Oldest first. */
export function daysBefore(midnight: number, days: number): TimeWindow[] {
  const first = midnight - days * DAY;
  return Array.from({ length: days }, (_, day) => ({ from: first + day * DAY, to: first + (day + 1) * DAY }));
}

export function todayOf({ now, tz_offset_minutes }: LocalTime): number {
  return startOfDay(Date.parse(now), tz_offset_minutes);
}

/** Weeks from Monday, oldest first. The last is the running one up to yesterday, so a Monday has one week less. */
export function weeksBack(context: LocalTime, weeks: number): TimeWindow[] {
  const today = todayOf(context);
  const weekday = new Date(today + context.tz_offset_minutes * 60_000).getUTCDay();
  const first = today - ((weekday + 6) % 7) * DAY - (weeks - 1) * WEEK;
  return Array.from({ length: weeks }, (_, week) => ({
    from: first + week * WEEK,
    to: Math.min(first + (week + 1) * WEEK, today),
  })).filter(({ from, to }) => to > from);
}

/** The local date as MM-DD. */
export function monthAndDay(at: number, tzOffsetMinutes: number): string {
  return localDate(at, tzOffsetMinutes).slice(5);
}
