import { type ParsedCron, parseCronExpression } from "./cron-expression.ts";
import { formatFourDigitYearInstant, localTimeOf, MIN_FOUR_DIGIT_YEAR_MS, resolveLocalInstant } from "./instant.ts";
import {
  occurrenceOf,
  parseRecurrence,
  recurrenceDecision,
  type RecurrenceResult,
  recurrenceZone,
} from "./recurrence.ts";

/** After so many years the calendar repeats, so a date that hasn't come never will. */
export const CRON_SEARCH_HORIZON_YEARS = 400;

/** Five-field cron in a time zone. */
export const Cron = {
  parse(expression: string, zone: string): RecurrenceResult {
    return parseRecurrence(() => {
      const parsed = parseCronExpression(expression);
      const timeZone = recurrenceZone(zone, "time_zone");
      const next = (after: number) => nextCronTarget(parsed, timeZone, after);
      return {
        expression: parsed.expression,
        timeZone,
        next,
        resolve: (scheduledAt, acceptedAt) =>
          occurrenceOf(latestTarget(next, recurrenceDecision(scheduledAt, acceptedAt), acceptedAt), next(acceptedAt)),
      };
    });
  },
};

/** When neither day field begins with a star, one of them is enough; otherwise both must match. */
export function cronDateMatch(parsed: ParsedCron): (date: Temporal.PlainDate) => boolean {
  const months = new Set(parsed.months);
  const daysOfMonth = new Set(parsed.daysOfMonth);
  const daysOfWeek = new Set(parsed.daysOfWeek);
  const needsBoth = parsed.dayOfMonthStar || parsed.dayOfWeekStar;
  return (date) => {
    if (!months.has(date.month)) return false;
    const byMonth = daysOfMonth.has(date.day);
    const byWeek = daysOfWeek.has(date.dayOfWeek % 7);
    return needsBoth ? byMonth && byWeek : byMonth || byWeek;
  };
}

/** The first target strictly after `floor`. */
export function nextCronTarget(parsed: ParsedCron, zone: string, floor: number): string | undefined {
  const start = localTimeOf(floor, zone);
  const firstDate = start.toPlainDate();
  const minutesOfDay = parsed.hours.flatMap((hour) => parsed.minutes.map((minute) => hour * 60 + minute));
  for (const date of matchingDates(parsed, firstDate)) {
    const earliest = date.equals(firstDate) ? start.hour * 60 + start.minute : 0;
    for (const minutes of minutesOfDay) {
      if (minutes < earliest) continue;
      const local = date.toPlainDateTime({ hour: Math.floor(minutes / 60), minute: minutes % 60 });
      const target = resolveLocalInstant(local, zone);
      if (target === undefined || target <= floor || target < MIN_FOUR_DIGIT_YEAR_MS) continue;
      return formatFourDigitYearInstant(target);
    }
  }
  return undefined;
}

function* matchingDates(parsed: ParsedCron, first: Temporal.PlainDate): Generator<Temporal.PlainDate> {
  const matches = cronDateMatch(parsed);
  const months = new Set(parsed.months);
  const horizon = first.add({ years: CRON_SEARCH_HORIZON_YEARS });
  // East of Greenwich, the last instant of the year 9999 falls on this day.
  const last = horizon.year > 9999 ? new Temporal.PlainDate(10_000, 1, 1) : horizon;
  let date = first;
  while (Temporal.PlainDate.compare(date, last) <= 0) {
    if (matches(date)) yield date;
    date = months.has(date.month) ? date.add({ days: 1 }) : date.with({ day: 1 }).add({ months: 1 });
  }
}

/** The last target from `saved` to `bound`. A bisection, because a host may have been away for a million of them. */
function latestTarget(next: (after: number) => string | undefined, saved: number, bound: number): number {
  let latest = saved;
  let upper = bound;
  while (latest < upper) {
    const middle = Math.floor((latest + upper) / 2);
    const target = next(middle);
    if (target !== undefined && Date.parse(target) <= bound) latest = Date.parse(target);
    else upper = middle;
  }
  return latest;
}
