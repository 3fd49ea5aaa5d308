import { type LocalDate, localMidnight, tzOffsetMinutes, wallClock } from "./time-zones.ts";

export interface ReportWeek {
  start: string;
  /** The start of today, which is not in the week. */
  end: string;
  from_date: string;
  /** Yesterday. */
  to_date: string;
  mon_to_sun: boolean;
  /** As it was when the week ended. */
  offset_minutes: number;
  tz: string;
}

/** The seven local days before today. */
export function reportWeek(now: string, tz: string): ReportWeek {
  const today = wallClock(Date.parse(now), tz);
  const first = { ...today, day: today.day - 7 };
  const end = localMidnight(today, tz);
  return {
    start: new Date(localMidnight(first, tz)).toISOString(),
    end: new Date(end).toISOString(),
    from_date: ymd(first),
    to_date: ymd({ ...today, day: today.day - 1 }),
    mon_to_sun: today.dow === 1,
    offset_minutes: tzOffsetMinutes(tz, end - 1),
    tz,
  };
}

function ymd({ year, month, day }: LocalDate): string {
  return new Date(Date.UTC(year, month - 1, day)).toISOString().slice(0, 10);
}
