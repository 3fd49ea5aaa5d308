import {
  formatFourDigitYearInstant,
  localTimeOf,
  MIN_FOUR_DIGIT_YEAR_MS,
  resolveLocalInstant,
} from "@quorvane-ai/kiv-schedule-time";
import type { DailyRule, WeeklyRule } from "./record.ts";

type DayRule = DailyRule | WeeklyRule;

/** The first target strictly after `now`, and on a later day than `afterDate`. */
export function nextMatchingTarget(rule: DayRule, now: number, afterDate?: Temporal.PlainDate): string | undefined {
  let date = localTimeOf(now, rule.timeZone).toPlainDate();
  if (afterDate && Temporal.PlainDate.compare(date, afterDate) <= 0) date = afterDate.add({ days: 1 });
  // Every rule has a target within a few weeks, even where the clocks skip one.
  for (; ; date = date.add({ days: 1 })) {
    const target = targetOn(rule, date);
    if (target === undefined || target <= now || target < MIN_FOUR_DIGIT_YEAR_MS) continue;
    return formatFourDigitYearInstant(target);
  }
}

/** The last target at or before `acceptedAt`, and not before the one that the record waits for. */
export function latestDueOccurrence(rule: DayRule, acceptedAt: number, savedTarget: number): number {
  // No zone is more than a day ahead of UTC.
  const tomorrow = localTimeOf(acceptedAt, "UTC").toPlainDate().add({ days: 1 });
  for (let date = tomorrow; ; date = date.subtract({ days: 1 })) {
    const target = targetOn(rule, date);
    if (target !== undefined && target <= acceptedAt) return Math.max(target, savedTarget);
  }
}

function targetOn(rule: DayRule, date: Temporal.PlainDate): number | undefined {
  if ("weekdays" in rule && !rule.weekdays.includes(date.dayOfWeek)) return undefined;
  return resolveLocalInstant(date.toPlainDateTime(rule.time), rule.timeZone);
}
