/*
 * Works out the calendar week of a report in the workspace's time zone, as dates for display and
 * as instants for filtering. A given date is checked by `dateOf`, moved back to its Monday, and
 * refused if that week hasn't begun.
 */
import { ApiError } from "@plenvaro/api";
import type { ReportWeek } from "@plenvaro/contracts/reports";

export type WeekWindow = Omit<ReportWeek, "label">;

export interface WeekSpan {
  window: WeekWindow;
  /** Both belong to the week. */
  since_at: string;
  until_at: string;
}

/**
 * Reads the dates by position in YYYY-MM-DD, and `Number` drops the leading zeros: "本周 3月2日–3月8日".
 */
export function weekOfWindow(window: WeekWindow): ReportWeek {
  const days = [window.from_date, window.to_date].map(
    (date) => `${Number(date.slice(5, 7))}月${Number(date.slice(8))}日`,
  );
  return { ...window, label: `${window.is_current ? "本周 " : ""}${days.join("–")}` };
}

/** Monday to Sunday in the zone, around the date `week_of`, or else around today. */
export function weekSpanOf(now: string, tz: string, week_of?: string): WeekSpan {
  // The zone decides the day: 2026-03-01T20:00Z is still Sunday in UTC, but already Monday the 2nd
  // in Shanghai.
  const thisMonday = mondayOf(Temporal.Instant.from(now).toZonedDateTimeISO(tz).toPlainDate());
  const monday = week_of === undefined ? thisMonday : mondayOf(dateOf(week_of));
  // Adds a calendar week and not 168 hours, so a week with a clock change still ends at local
  // midnight. `until_at` is one millisecond before that.
  const next = monday.add({ weeks: 1 });
  if (Temporal.PlainDate.compare(monday, thisMonday) > 0) throw new ApiError("invalid_input", "这一周还没到");
  const is_current = monday.equals(thisMonday);
  return {
    window: {
      from_date: monday.toString(),
      to_date: next.subtract({ days: 1 }).toString(),
      tz,
      prev_week_of: monday.subtract({ weeks: 1 }).toString(),
      ...(is_current ? { is_current } : { next_week_of: next.toString() }),
    },
    since_at: new Date(monday.toZonedDateTime(tz).epochMilliseconds).toISOString(),
    until_at: new Date(next.toZonedDateTime(tz).epochMilliseconds - 1).toISOString(),
  };
}

function mondayOf(date: Temporal.PlainDate): Temporal.PlainDate {
  // `dayOfWeek` runs from 1 for Monday to 7 for Sunday, so Sunday the 8th goes back 6 days to the
  // 2nd.
  return date.subtract({ days: date.dayOfWeek - 1 });
}

function dateOf(text: string): Temporal.PlainDate {
  const time = /^[12]\d{3}-\d\d-\d\d$/.test(text) ? Date.parse(text) : Number.NaN;
  // `Date` takes the 30th of February for a day in March.
  if (Number.isNaN(time) || !new Date(time).toISOString().startsWith(text)) {
    throw new ApiError("invalid_input", "week_of 要是一个日期，比如 2026-03-02");
  }
  return Temporal.PlainDate.from(text);
}
