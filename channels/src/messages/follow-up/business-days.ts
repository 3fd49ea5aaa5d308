import { HOUR_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import { localParts } from "@plenvaro/contracts/text";

/** A zone's name, or minutes east of UTC. */
export type TimeZone = string | number;

const MORNING_HOUR = 9;

/** Works on the UTC fields of a date that hold a wall-clock time, and gives a midnight. Weeks begin on Monday. */
export function shiftWall(
  base: Date,
  { days = 0, weeks = 0, weekday }: { days?: number; weeks?: number; weekday?: number } = {},
): Date {
  const day = new Date(base);
  day.setUTCHours(0, 0, 0, 0);
  day.setUTCDate(day.getUTCDate() + days);
  if (weekday === undefined) return day;
  day.setUTCDate(day.getUTCDate() - fromMonday(day.getUTCDay()) + 7 * weeks + fromMonday(weekday));
  return day;
}

export function localDayStart(at: string, tz: TimeZone): string {
  return instantOf(shiftWall(wallOf(at, tz)).getTime(), tz);
}

/** The morning of the first business day after the local day of `at`. */
export function nextBusinessMorning(at: string, tz: TimeZone): string {
  return instantOf(nextBusinessDay(wallOf(at, tz)).getTime() + MORNING_HOUR * HOUR_MS, tz);
}

/** The same time on the wall clock, that many days from Monday to Friday later. */
export function addBusinessDays(at: string, count: number, tz: TimeZone): string {
  const wall = wallOf(at, tz);
  let day = shiftWall(wall);
  const timeOfDay = wall.getTime() - day.getTime();
  for (let passed = 0; passed < count; passed += 1) day = nextBusinessDay(day);
  return instantOf(day.getTime() + timeOfDay, tz);
}

function nextBusinessDay(wall: Date): Date {
  const isBeforeWeekend = fromMonday(wall.getUTCDay()) >= 4;
  return shiftWall(wall, isBeforeWeekend ? { weeks: 1, weekday: 1 } : { days: 1 });
}

function fromMonday(weekday: number): number {
  return (weekday + 6) % 7;
}

function wallOf(at: string, tz: TimeZone): Date {
  const ms = Date.parse(at);
  return new Date(ms + offsetAt(ms, tz));
}

/** The offset is asked twice, since the first guess can fall on the other side of a change of the clocks. */
function instantOf(wallMs: number, tz: TimeZone): string {
  return new Date(wallMs - offsetAt(wallMs - offsetAt(wallMs, tz), tz)).toISOString();
}

function offsetAt(ms: number, tz: TimeZone): number {
  if (typeof tz === "number") return tz * MINUTE_MS;
  return -Date.parse(`1970-01-01T00:00${localParts(new Date(ms).toISOString(), tz).offset}`);
}
