import { DAY_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import { localTime, overlaps, startOfDay, utcTime } from "@plenvaro/work";
import type { LocalNow, Period, Span } from "@plenvaro/work";
import { type Availability, windowsOn, withinAvailability } from "./availability.ts";

/** An entry of a person's calendar. One that is all-day is a date to keep, and takes none of their time. */
export interface AgendaItem {
  title: string;
  start: string;
  /** Without it the entry takes an hour. */
  end?: string;
  all_day: boolean;
  /** It counts against `max_meetings_per_day`. */
  is_meeting: boolean;
}

/** All that decides whether a time suits a person. */
export interface Diary extends LocalNow {
  items: readonly AgendaItem[];
  availability: Availability;
}

export type Obstacle = "past" | "outside_availability" | "busy" | "day_full";

export interface SlotSearch {
  /** In milliseconds. */
  from: number;
  horizon_days: number;
  minutes: number;
  count: number;
}

const OPEN_ENDED_MS = 60 * MINUTE_MS;
const STEP_MINUTES = 30;

/** Entries that touch or overlap become one span, so that the spans don't tell how many there are. */
export function busySlots(items: readonly AgendaItem[]): Period[] {
  const merged: Span[] = [];
  for (const span of items.flatMap((item) => spanOf(item) ?? []).sort((a, b) => a.start - b.start)) {
    const last = merged.at(-1);
    if (last && span.start <= last.end) last.end = Math.max(last.end, span.end);
    else merged.push(span);
  }
  return merged.map(periodOf);
}

export function itemsDuring(slot: Period, items: readonly AgendaItem[]): AgendaItem[] {
  const wanted = { start: Date.parse(slot.start), end: Date.parse(slot.end) };
  return items.filter((item) => {
    const span = spanOf(item);
    return span !== undefined && overlaps(span, wanted);
  });
}

/** Nothing when the slot suits the person. */
export function obstacleTo(slot: Period, { items, availability, now, tz_offset_minutes }: Diary): Obstacle | undefined {
  if (Date.parse(slot.start) < Date.parse(now)) return "past";
  if (!withinAvailability(slot, availability, tz_offset_minutes)) return "outside_availability";
  if (itemsDuring(slot, items).length > 0) return "busy";
  const dayOf = ({ start }: { start: string }) => startOfDay(Date.parse(start), tz_offset_minutes);
  const meetings = items.filter((item) => item.is_meeting && dayOf(item) === dayOf(slot));
  return meetings.length >= (availability.max_meetings_per_day ?? Infinity) ? "day_full" : undefined;
}

/** The earliest slots that suit everybody. They begin on the steps of the first person's rules. */
export function alternativeSlots(diaries: readonly [Diary, ...Diary[]], search: SlotSearch): Period[] {
  return slotsOf(diaries[0], search)
    .filter((slot) => diaries.every((diary) => obstacleTo(slot, diary) === undefined))
    .take(search.count)
    .toArray();
}

/** "03-02 10:00–10:30". */
export function slotLabel({ start, end }: Period, offset: number): string {
  const dayOf = (time: string) => localTime(Date.parse(time), offset).slice(5, 10);
  const clockOf = (time: string) => localTime(Date.parse(time), offset).slice(11, 16);
  const endDay = dayOf(end) === dayOf(start) ? "" : `${dayOf(end)} `;
  return `${dayOf(start)} ${clockOf(start)}–${endDay}${clockOf(end)}`;
}

export function periodOf({ start, end }: Span): Period {
  return { start: utcTime(start), end: utcTime(end) };
}

function* slotsOf({ availability, tz_offset_minutes }: Diary, search: SlotSearch): Generator<Period> {
  const until = search.from + search.horizon_days * DAY_MS;
  for (let day = startOfDay(search.from, tz_offset_minutes); day < until; day += DAY_MS) {
    const starts = new Set<number>();
    for (const { from, to } of windowsOn(availability, day, tz_offset_minutes)) {
      for (let minute = from; minute < to; minute += STEP_MINUTES) starts.add(day + minute * MINUTE_MS);
    }
    for (const start of [...starts].sort((a, b) => a - b)) {
      const end = start + search.minutes * MINUTE_MS;
      if (start >= search.from && end <= until) yield periodOf({ start, end });
    }
  }
}

function spanOf(item: AgendaItem): Span | undefined {
  const start = Date.parse(item.start);
  const end = item.end === undefined ? start + OPEN_ENDED_MS : Date.parse(item.end);
  return !item.all_day && end > start ? { start, end } : undefined;
}
