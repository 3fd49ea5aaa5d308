import { localTimeOf, parseLocalCalendar, asUtc, resolveLocalInstant } from "../instant.ts";

// A wall time is a local date-time in milliseconds, as though it were UTC. Calendar arithmetic on it needs no zone.

/** 400 Gregorian years, after which dates and weekdays repeat. */
export const CYCLE_MS = 12_622_780_800_000;

const BASIC_DATE_TIME = /^(\d{4})(\d{2})(\d{2})T(\d{2})(\d{2})(\d{2})$/;

export function wallOf(instant: number, zone: string): number {
  return instant + localTimeOf(instant, zone).offsetNanoseconds / 1e6;
}

export function instantOf(wall: number, zone: string): number | undefined {
  return resolveLocalInstant(localTimeOf(wall, "UTC").toPlainDateTime(), zone);
}

/** Reads YYYYMMDDTHHMMSS, in the years 0100 to 9999. */
export function parseBasicDateTime(text: string): number | undefined {
  const fields = BASIC_DATE_TIME.exec(text)?.slice(1) ?? [];
  const local = parseLocalCalendar(fields.slice(0, 3).join("-"), fields.slice(3).join(":"));
  return local.kind === "accepted" && local.time.year >= 100 ? asUtc(local.time) : undefined;
}
