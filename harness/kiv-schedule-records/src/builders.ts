/*
 * Turns a caller's selector, prompt and title into frozen schedule records, one builder for each
 * kind. A builder checks the texts, reads the selector, finds the first occurrence after the `now`
 * it is given, and freezes the result; bad input ends in a throw, so no half-checked record gets
 * out. Offsets and fixed instants go through `futureInstant`, while recurring kinds hand a search
 * to `firstTarget` or `firstRRuleTarget`, which check `now` first. Rules are stored as their
 * parsers return them, the form that decoding later insists on.
 */
import { formatFourDigitYearInstant, isFourDigitYearInstant } from "@quorvane-ai/kiv-schedule-time";
import { nextMatchingTarget } from "./day-targets.ts";
import { invalidRule, ScheduleInputError } from "./errors.ts";
import {
  type AfterScheduleRecord,
  type AtScheduleRecord,
  type CronScheduleRecord,
  type DailyScheduleRecord,
  type EveryScheduleRecord,
  MIN_EVERY_SECONDS,
  type RRuleScheduleRecord,
  type ScheduleId,
  type WeeklyScheduleRecord,
} from "./record.ts";
import {
  cronRecurrence,
  parseAtInput,
  parseCronInput,
  parseDailyInput,
  parseWeeklyInput,
  rruleRecurrence,
} from "./selectors.ts";
import { schedulePrompt, scheduleTitle } from "./texts.ts";

/** Checks outside input into a frozen record whose first occurrence lies strictly after `now`. */
type Builder<Record> = (id: ScheduleId, prompt: string, selector: unknown, now: number, title: unknown) => Record;

/**
 * A member left out keeps the record's current value.
 */
export interface RRuleChange {
  readonly title?: string;
  readonly prompt?: string;
  readonly rrule?: string;
}

/**
 * Passed for rule text that a caller has just given. A stored rule is read without it, so changing
 * only a title can't fail on this check.
 */
const NEW_RULE = { rejectIneffectiveSetPositions: true };

export const createAfterScheduleRecord: Builder<AfterScheduleRecord> = (id, givenPrompt, afterSeconds, now, given) => {
  const prompt = schedulePrompt(givenPrompt);
  if (!isSafeInteger(afterSeconds) || afterSeconds < 1) {
    throw invalidRule("after_seconds must be a positive safe integer.");
  }
  const title = scheduleTitle(given);
  // A huge count of seconds can lead past the last four-digit year; `futureInstant` then refuses
  // it as out of range.
  const scheduledAt = futureInstant(now + afterSeconds * 1000, now);
  return Object.freeze({ id, kind: "after", title, prompt, afterSeconds, scheduledAt });
};

export const createAtScheduleRecord: Builder<AtScheduleRecord> = (id, givenPrompt, at, now, givenTitle) => {
  const prompt = schedulePrompt(givenPrompt);
  const title = scheduleTitle(givenTitle);
  // An instant equal to `now` is refused as well as an earlier one.
  return Object.freeze({ id, kind: "at", title, prompt, scheduledAt: futureInstant(parseAtInput(at), now) });
};

export const createEveryScheduleRecord: Builder<EveryScheduleRecord> = (id, givenPrompt, everySeconds, now, given) => {
  const prompt = schedulePrompt(givenPrompt);
  if (!isSafeInteger(everySeconds)) throw invalidRule("every_seconds must be a safe integer.");
  // Zero and negative numbers end here too, with the code for too high a frequency and not the one
  // for a malformed rule.
  if (everySeconds < MIN_EVERY_SECONDS) {
    throw new ScheduleInputError("frequency_too_high", `every_seconds must be at least ${MIN_EVERY_SECONDS}.`);
  }
  const title = scheduleTitle(given);
  // The first occurrence is one whole interval away: with `now` at 1,000,000 and 600 seconds it
  // falls at 1,600,000.
  const scheduledAt = futureInstant(now + everySeconds * 1000, now);
  return Object.freeze({ id, kind: "every", title, prompt, everySeconds, scheduledAt });
};

export const createDailyScheduleRecord: Builder<DailyScheduleRecord> = (id, givenPrompt, daily, now, title) => {
  const prompt = schedulePrompt(givenPrompt);
  const rule = parseDailyInput(daily);
  // The search is passed as a function so that it runs only after `firstTarget` has checked `now`.
  const scheduledAt = firstTarget("Daily", now, () => nextMatchingTarget(rule, now));
  return Object.freeze({ id, kind: "daily", title: scheduleTitle(title), prompt, ...rule, scheduledAt });
};

export const createWeeklyScheduleRecord: Builder<WeeklyScheduleRecord> = (id, givenPrompt, weekly, now, title) => {
  const prompt = schedulePrompt(givenPrompt);
  const rule = parseWeeklyInput(weekly);
  const scheduledAt = firstTarget("Weekly", now, () => nextMatchingTarget(rule, now));
  return Object.freeze({ id, kind: "weekly", title: scheduleTitle(title), prompt, ...rule, scheduledAt });
};

export const createCronScheduleRecord: Builder<CronScheduleRecord> = (id, givenPrompt, cron, now, title) => {
  const prompt = schedulePrompt(givenPrompt);
  const rule = parseCronInput(cron);
  const scheduledAt = firstTarget("Cron", now, () => cronRecurrence(rule).next(now));
  // The spread stores the parser's canonical expression and not the caller's text, which
  // `decodeScheduleRecord` could refuse when the record is read back.
  return Object.freeze({ id, kind: "cron", title: scheduleTitle(title), prompt, ...rule, scheduledAt });
};

/** Unlike the other builders, it takes the title before the prompt. */
export function createRRuleScheduleRecord(
  id: ScheduleId,
  title: unknown,
  prompt: string,
  text: unknown,
  now: number,
): RRuleScheduleRecord {
  // The title is checked first, so its error is the one reported when both texts are bad.
  const texts = { title: scheduleTitle(title), prompt: schedulePrompt(prompt) };
  const rule = rruleRecurrence(text, NEW_RULE);
  const scheduledAt = firstRRuleTarget(now, () => rule.next(now));
  return Object.freeze({ id, kind: "rrule", ...texts, rrule: rule.expression, scheduledAt });
}

/** Without `recompute`, the record goes on waiting for the same occurrence. */
export function updateRRuleScheduleRecord(
  current: RRuleScheduleRecord,
  change: RRuleChange,
  now: number,
  recompute: boolean,
): RRuleScheduleRecord {
  // An empty string isn't replaced by the current title; it counts as a change and goes through
  // the check.
  const title = scheduleTitle(change.title ?? current.title);
  const prompt = schedulePrompt(change.prompt ?? current.prompt);
  const rule = change.rrule === undefined ? rruleRecurrence(current.rrule) : rruleRecurrence(change.rrule, NEW_RULE);
  // A rule without a future occurrence gets the "not_future" error only with `recompute`;
  // otherwise `now` isn't looked at.
  const scheduledAt = recompute ? firstRRuleTarget(now, () => rule.next(now)) : current.scheduledAt;
  return Object.freeze({ ...current, title, prompt, rrule: rule.expression, scheduledAt });
}

/**
 * Nothing is converted: the string "60" is refused, as are fractions and NaN.
 */
export function isSafeInteger(value: unknown): value is number {
  return Number.isSafeInteger(value);
}

function futureInstant(target: number, now: number): string {
  const text = formatFourDigitYearInstant(target);
  // `now` must be checked before the comparison below: `target <= NaN` is false, so a time without
  // a usable reference would pass as a future one.
  if (!Number.isSafeInteger(now) || text === undefined) {
    throw outOfRange("The scheduled time must be representable as a four-digit-year RFC 3339 UTC instant.");
  }
  if (target <= now) throw new ScheduleInputError("not_future", "The scheduled time must be strictly in the future.");
  return text;
}

function firstTarget(kind: "Daily" | "Weekly" | "Cron", now: number, find: () => string | undefined): string {
  if (!isFourDigitYearInstant(now)) {
    throw outOfRange(`${kind} creation time must be a representable four-digit-year UTC instant.`);
  }
  const target = find();
  if (target !== undefined) return target;
  throw outOfRange(`No future ${kind.toLowerCase()} occurrence is representable as a four-digit-year UTC instant.`);
}

/**
 * A recurrence rule may come to an end through COUNT or UNTIL, so finding nothing is reported as
 * "not_future" here, where `firstTarget` speaks of the range of years.
 */
function firstRRuleTarget(now: number, find: () => string | undefined): string {
  if (!isFourDigitYearInstant(now)) throw outOfRange("The recurrence reference time is outside the supported range.");
  const target = find();
  if (target !== undefined) return target;
  throw new ScheduleInputError("not_future", "rrule must contain an occurrence strictly in the future.");
}

function outOfRange(message: string): ScheduleInputError {
  return new ScheduleInputError("time_out_of_range", message);
}
