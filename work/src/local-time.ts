import { DAY_MS, MINUTE_MS } from "@plenvaro/contracts/durations";

/** From `from` up to, but without, `to`. */
export interface TimeRange {
  from: string;
  to: string;
}

/** A moment as a brand sees it. Its days and weeks go by a fixed offset, so every day has 24 hours. */
export interface LocalNow {
  now: string;
  tz_offset_minutes: number;
}

export function startOfDay(ms: number, offset: number): number {
  return Math.floor((ms + offset * MINUTE_MS) / DAY_MS) * DAY_MS - offset * MINUTE_MS;
}

/** Monday is 0. */
export function weekdayOf(ms: number, offset: number): number {
  return (new Date(ms + offset * MINUTE_MS).getUTCDay() + 6) % 7;
}

export function startOfWeek(ms: number, offset: number): number {
  return startOfDay(ms, offset) - weekdayOf(ms, offset) * DAY_MS;
}

export function dayRange({ now, tz_offset_minutes }: LocalNow): TimeRange {
  const start = startOfDay(Date.parse(now), tz_offset_minutes);
  return { from: utcTime(start), to: utcTime(start + DAY_MS) };
}

/** "2026-03-02". */
export function localDate({ now, tz_offset_minutes }: LocalNow): string {
  return localTime(Date.parse(now), tz_offset_minutes).slice(0, 10);
}

/** "2026-03-02T10:00:00+08:00". */
export function localTime(ms: number, offset: number): string {
  const hoursAndMinutes = utcTime(Math.abs(offset) * MINUTE_MS).slice(11, 16);
  return `${utcTime(ms + offset * MINUTE_MS).slice(0, 19)}${offset < 0 ? "-" : "+"}${hoursAndMinutes}`;
}

export function utcTime(ms: number): string {
  return new Date(ms).toISOString();
}

export function isTime(text: string | undefined): text is string {
  return !Number.isNaN(Date.parse(text ?? ""));
}
