import type { SupportCalendar } from "./calendar.ts";

/** A calendar without a working day must not keep anybody counting for ever. */
const MAX_DAY_STEPS = 366;

export function isWorking(at_ms: number, calendar: SupportCalendar): boolean {
  if (calendar.mode === "always") return true;
  const hours = hoursOf(Temporal.Instant.fromEpochMilliseconds(at_ms).toZonedDateTimeISO(calendar.timeZone), calendar);
  return hours !== undefined && hours.opens_ms <= at_ms && at_ms < hours.closes_ms;
}

/** The instant by which so much working time has passed. */
export function addWorkingMinutes(at: string, minutes: number, calendar: SupportCalendar): string {
  let [at_ms, left_ms] = [Date.parse(at), minutes * 60_000];
  if (calendar.mode === "always") return new Date(at_ms + left_ms).toISOString();
  let day = Temporal.Instant.fromEpochMilliseconds(at_ms).toZonedDateTimeISO(calendar.timeZone);
  for (let step = 0; step < MAX_DAY_STEPS && left_ms > 0; step++) {
    const hours = hoursOf(day, calendar);
    if (hours && at_ms < hours.closes_ms) {
      const from_ms = Math.max(at_ms, hours.opens_ms);
      const worked_ms = Math.min(left_ms, hours.closes_ms - from_ms);
      at_ms = from_ms + worked_ms;
      left_ms -= worked_ms;
    }
    day = day.add({ days: 1 });
    if (left_ms > 0) at_ms = instantOf(day, calendar.business_hours.start);
  }
  return new Date(at_ms).toISOString();
}

function hoursOf(
  day: Temporal.ZonedDateTime,
  { business_days, holidays, business_hours: { start, end } }: SupportCalendar,
): { opens_ms: number; closes_ms: number } | undefined {
  if (!business_days.includes(day.dayOfWeek) || holidays.includes(day.toPlainDate().toString())) return undefined;
  return { opens_ms: instantOf(day, start), closes_ms: instantOf(day, end) };
}

/** By the clock on the wall: in the night in which clocks change, a day has no 24 hours. */
function instantOf(day: Temporal.ZonedDateTime, hour: number): number {
  const wall = day
    .toPlainDate()
    .toPlainDateTime()
    .add({ minutes: Math.round(hour * 60) });
  return wall.toZonedDateTime(day.timeZoneId).epochMilliseconds;
}
