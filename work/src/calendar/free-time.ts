/*
 * Works out when a person is busy and when something could begin. One path offers whole free hours
 * of today directly; the other gives its parts separately, with busy spans from calendar items,
 * possible starts on a fixed grid, and an overlap test to compare them. Calculations are in
 * milliseconds, and the time zone offset only decides where a day begins and which weekday it is.
 */
import { DAY_MS, HOUR_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import { type LocalNow, localTime, startOfDay, type TimeRange, utcTime, weekdayOf } from "../local-time.ts";
import type { Period } from "../records/todo.ts";
import type { CalendarItem } from "./items.ts";
import { DEFAULT_WORK_HOURS, SLOT_STEP_MINUTES, type WorkHours } from "./work-hours.ts";

/** In milliseconds. */
export interface Span {
  start: number;
  end: number;
}

export interface SlotSearch extends TimeRange, LocalNow {
  hours?: WorkHours | undefined;
}

/**
 * The word boundaries keep out "deliver" and "alive", and the lookahead keeps out "live chat" and
 * "live-chat".
 */
const LIVE_EVENT = /直播|\blive(?:stream)?\b(?![ -]chat)/i;
const STEP_MS = SLOT_STEP_MINUTES * MINUTE_MS;
/**
 * Weekdays must count from Monday as 0, so that 5 and 6 are the weekend.
 */
const SATURDAY = 5;

/** The first row with a word anywhere in the title wins. */
const ESTIMATES: readonly [minutes: number, words: RegExp][] = [
  [120, /写|文案|拍|研究|调研|翻译|设计|策划|剪|报告|write|draft|research|translate|design|shoot/],
  [90, /整理|清单|核对|对账|盘点|复盘|review|reconcile|list/],
];

/**
 * Row order matters: "整理报告" has a word from both rows and gets 120, not 90. A title without any of
 * the words gets 60.
 */
export function estimateTodoMinutes(title: string): number {
  const lowered = title.toLowerCase();
  return ESTIMATES.find(([, words]) => words.test(lowered))?.[0] ?? 60;
}

/**
 * Ends are exclusive, so 9:00 to 10:00 and 10:00 to 11:00 don't overlap.
 */
export function overlaps(a: Span, b: Span): boolean {
  return a.start < b.end && b.start < a.end;
}

/** Today's whole working hours that aren't over and hold no meeting. A meeting without an end takes an hour. */
export function freeSlots(
  now: string,
  offset: number,
  meetings: readonly Pick<CalendarItem, "start" | "end" | "all_day">[],
  wanted: number,
): Period[] {
  const busy = meetings
    .filter(({ all_day }) => !all_day)
    .map(({ start, end }) => ({ start: Date.parse(start), end: end ? Date.parse(end) : Date.parse(start) + HOUR_MS }));
  const midnight = startOfDay(Date.parse(now), offset);
  const { start_min, end_min } = DEFAULT_WORK_HOURS;
  const slots: Period[] = [];
  for (let minute = start_min; minute < end_min && slots.length < wanted; minute += 60) {
    const start = midnight + minute * MINUTE_MS;
    const end = start + HOUR_MS;
    // An hour that has begun still counts: at 10:20 the slot from 10:00 to 11:00 is offered if no
    // meeting overlaps it.
    if (end <= Date.parse(now) || busy.some((span) => overlaps(span, { start, end }))) continue;
    slots.push({ start: localTime(start, offset), end: utcTime(end) });
  }
  return slots;
}

/** Only meetings and unfinished todos take a person's time. */
export function busySpans(
  items: readonly CalendarItem[],
  liveBufferMinutes = DEFAULT_WORK_HOURS.live_buffer_min,
): Span[] {
  return items.flatMap((item) => {
    const takesTime = item.source === "meeting" || (item.source === "todo" && item.status !== "done");
    const [start, end] = [Date.parse(item.start), Date.parse(item.end ?? "")];
    // A missing end parses to NaN, and the negated comparison drops it together with ends that
    // aren't after the start. Unlike in freeSlots, no hour is assumed.
    if (!takesTime || item.all_day || !(end > start)) return [];
    // With a buffer of 30 minutes, a live event from 14:00 to 15:00 takes 13:30 to 15:30. A
    // negative buffer counts as 0.
    const buffer = LIVE_EVENT.test(item.title) ? Math.max(0, liveBufferMinutes) * MINUTE_MS : 0;
    return [{ start: start - buffer, end: end + buffer }];
  });
}

/** The times within the working hours at which something could begin, none of them in the past. */
export function slotStarts({ from, to, now, tz_offset_minutes, hours = DEFAULT_WORK_HOURS }: SlotSearch): number[] {
  const start = Math.max(Date.parse(from), Date.parse(now));
  const end = Date.parse(to);
  // Rounded up to the grid: with a step of 15 minutes, 10:07 becomes 10:15.
  const earliest = Math.ceil(start / STEP_MS) * STEP_MS;
  const starts: number[] = [];
  // Begins at the midnight before the start, so the first day also yields times that are too
  // early; the comparison with earliest removes them.
  for (let day = startOfDay(start, tz_offset_minutes); day < end; day += DAY_MS) {
    if (!hours.weekends && weekdayOf(day, tz_offset_minutes) >= SATURDAY) continue;
    for (let minute = hours.start_min; minute < hours.end_min; minute += SLOT_STEP_MINUTES) {
      const time = day + minute * MINUTE_MS;
      // Only the beginning is compared with the end of the range. Whether a task of some length
      // fits is left to the caller.
      if (time >= earliest && time < end) starts.push(time);
    }
  }
  return starts;
}
