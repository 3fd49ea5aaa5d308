import { DAY_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import { invalid } from "./schedule-error.ts";

export interface LocalDate {
  year: number;
  /** January is 1. */
  month: number;
  day: number;
}

export interface WallClock extends LocalDate {
  hour: number;
  minute: number;
  /** Sunday is 0. */
  dow: number;
  /** Minutes east of UTC. */
  offset: number;
}

/** "+08:00", "-0330", "+8", and the same after "UTC". */
const OFFSET_RE = /^(?:UTC)?([+-])([01]?\d|2[0-3])(?::?([0-5]\d))?$/i;
const GMT_RE = /GMT([+-])(\d\d):(\d\d)/;

/** Making one costs far more than using it. By lower-cased name, so there are no more of them than zones. */
const formatters = new Map<string, Intl.DateTimeFormat>();

/** The offset in force at that instant, in minutes east of UTC. `tz` is an IANA name or a fixed offset. */
export function tzOffsetMinutes(tz: string, atMs: number): number {
  const name = tz.trim();
  if (name === "" || name === "Z" || /^(?:UTC|GMT)$/i.test(name)) return 0;
  const [, sign, hours = 0, minutes = 0] = OFFSET_RE.exec(name) ?? GMT_RE.exec(formatterOf(tz).format(atMs)) ?? [];
  const east = Number(hours) * 60 + Number(minutes);
  return sign === "-" ? 0 - east : east;
}

export function wallClock(atMs: number, tz: string): WallClock {
  const offset = tzOffsetMinutes(tz, atMs);
  const local = new Date(atMs + offset * MINUTE_MS);
  return {
    year: local.getUTCFullYear(),
    month: local.getUTCMonth() + 1,
    day: local.getUTCDate(),
    hour: local.getUTCHours(),
    minute: local.getUTCMinutes(),
    dow: local.getUTCDay(),
    offset,
  };
}

/**
 * The first instant of a date, also where the clocks skip or repeat its midnight. A month or day beyond its range
 * carries over, as in `Date.UTC`.
 */
export function localMidnight({ year, month, day }: LocalDate, tz: string): number {
  const asUtc = Date.UTC(year, month - 1, day);
  const offsetMs = (atMs: number) => tzOffsetMinutes(tz, atMs) * MINUTE_MS;
  const candidates = [asUtc - DAY_MS, asUtc + DAY_MS].map((nearby) => asUtc - offsetMs(nearby));
  const earlier = Math.min(...candidates);
  return earlier + offsetMs(earlier) >= asUtc ? earlier : Math.max(...candidates);
}

function formatterOf(tz: string): Intl.DateTimeFormat {
  const timeZone = tz.trim().toLowerCase();
  try {
    const formatter =
      formatters.get(timeZone) ?? new Intl.DateTimeFormat("en-US", { timeZone, timeZoneName: "longOffset" });
    formatters.set(timeZone, formatter);
    return formatter;
  } catch {
    throw invalid(`认不出这个时区：${tz}`, { tz });
  }
}
