/*
 * Refuses recurrence rules by throwing a `RecurrenceInputError`, whose reason is `syntax` for
 * parts that clash or have no use and `density` for too many occurrences. One check looks only at
 * which parts occur together. The other estimates the most occurrences that one period can hold,
 * as days times times of day, and measures both the candidate limit and BYSETPOS against that
 * number. Neither changes the rule, and a rule that passes simply returns.
 */
import { RecurrenceInputError, syntaxError } from "../recurrence.ts";
import { type ByDaySummary, isSubDaily, type ListName, MAX_PERIOD_CANDIDATES, type RuleValues } from "./parts.ts";

export const MAX_SET_POSITIONS = 100;

/** Refuses what RFC 5545 forbids, and what could not be expanded rightly or in bounded time. */
export function checkCombination({ frequency, count, until, lists, byDay }: RuleValues): void {
  if (count !== undefined && until !== undefined) throw syntaxError("COUNT and UNTIL cannot be combined.");
  // They skip the test for existence, and a filter that misses their grid would be searched for ever.
  if (isSubDaily(frequency) && (byDay !== undefined || Object.keys(lists).length > 0)) {
    throw syntaxError(`FREQ=${frequency} takes no BY parts; use FREQ=DAILY with BYHOUR and BYMINUTE.`);
  }
  if (lists.BYSECOND !== undefined && lists.BYSECOND.length > 1) {
    const message = "BYSECOND must have one value; occurrences must be at least 60 seconds apart.";
    throw new RecurrenceInputError("density", message);
  }
  if (frequency !== "YEARLY" && (lists.BYWEEKNO || lists.BYYEARDAY)) {
    throw syntaxError("BYWEEKNO and BYYEARDAY require FREQ=YEARLY.");
  }
  if (frequency === "WEEKLY" && lists.BYMONTHDAY) throw syntaxError("BYMONTHDAY cannot be used with FREQ=WEEKLY.");
  // Everything below concerns ordinals such as the 2 in `2MO`, so plain weekdays are done here.
  if (byDay === undefined || byDay.ordinals === 0) return;

  if ((frequency !== "MONTHLY" && frequency !== "YEARLY") || lists.BYWEEKNO) {
    throw syntaxError("BYDAY ordinals require FREQ=MONTHLY, or FREQ=YEARLY without BYWEEKNO.");
  }
  // The expansion would take the days that both kinds select, instead of those that either does.
  if (byDay.ordinals < byDay.entries) throw syntaxError("BYDAY cannot mix weekdays with and without an ordinal.");
  // No month holds a weekday more than five times, so a larger ordinal could never match. A YEARLY
  // rule without BYMONTH counts its ordinals through the whole year and isn't held to this.
  if ((frequency === "MONTHLY" || lists.BYMONTH) && byDay.largestOrdinal > 5) {
    throw syntaxError("BYDAY ordinals within a month must be from 1 to 5 or from -5 to -1.");
  }
}

/** Bounds the work that one period of a pinned rule can cause. */
export function checkCost(values: RuleValues, rejectIneffectiveSetPositions: boolean): void {
  const { BYHOUR, BYMINUTE, BYSECOND, BYSETPOS } = values.lists;
  // An absent time list counts as one value. MONTHLY with five plain weekdays and BYHOUR=9,17
  // gives 25 days times 2 hours, so 50 candidates.
  const candidates = periodDays(values) * (BYHOUR?.length ?? 1) * (BYMINUTE?.length ?? 1) * (BYSECOND?.length ?? 1);
  if (candidates > MAX_PERIOD_CANDIDATES) {
    throw new RecurrenceInputError(
      "density",
      `One FREQ period of this RRULE can contain up to ${candidates} occurrences; the limit is ${MAX_PERIOD_CANDIDATES}.`,
    );
  }
  if (BYSETPOS === undefined) return;
  // Without the flag such a rule goes on to the checks below, where positions 1 and -1 still pass.
  if (rejectIneffectiveSetPositions && candidates === 1) {
    throw syntaxError(
      `BYSETPOS has no effect because one FREQ=${values.frequency} period of this RRULE contains at most 1 occurrence. ` +
        "BYSETPOS selects among the occurrences of one period; for example, " +
        "FREQ=MONTHLY;BYDAY=MO,TU,WE,TH,FR;BYSETPOS=-1 selects the last weekday of each month.",
    );
  }
  if (BYSETPOS.length > MAX_SET_POSITIONS) {
    throw syntaxError(`BYSETPOS must contain at most ${MAX_SET_POSITIONS} values.`);
  }
  // A position beyond the estimate could never select anything. MONTHLY with BYDAY=MO allows 5,
  // since some months have five Mondays, but not 6.
  if (BYSETPOS.some((position) => Math.abs(position) > candidates)) {
    throw syntaxError(
      `BYSETPOS values must be from 1 to ${candidates} or from -${candidates} to -1; ` +
        `one FREQ period of this RRULE contains at most ${candidates} occurrences.`,
    );
  }
}

/** The most days that one period can offer. */
function periodDays({ frequency, lists, byDay }: RuleValues): number {
  // An absent list is `Infinity`, so it drops out of each `Math.min` and leaves the other limits
  // to decide.
  const size = (name: ListName): number => lists[name]?.length ?? Infinity;
  const inMonth = Math.min(31, size("BYMONTHDAY"), byDayDays(byDay, 5));
  if (frequency === "WEEKLY") return Math.min(7, byDayDays(byDay, 1));
  if (frequency === "MONTHLY") return inMonth;
  if (frequency !== "YEARLY") return 1;
  // With BYMONTH the limit for a month applies to each listed month: two months with
  // BYMONTHDAY=1,15 give 4 days. Otherwise the year is taken as a whole, in which a weekday can
  // fall 53 times.
  const inMonths = lists.BYMONTH
    ? size("BYMONTH") * inMonth
    : Math.min(366, 12 * size("BYMONTHDAY"), byDayDays(byDay, 53));
  return Math.min(inMonths, size("BYYEARDAY"), 9 * size("BYWEEKNO"));
}

function byDayDays(byDay: ByDaySummary | undefined, daysPerWeekday: number): number {
  // An entry with an ordinal names a single day within its month or year, while a plain weekday
  // recurs: with 5 per weekday, `1MO` counts 1 and `MO,TU` counts 10.
  return byDay === undefined ? Infinity : byDay.ordinals + (byDay.entries - byDay.ordinals) * daysPerWeekday;
}
