/*
 * Checks what callers give as a timing selector and brings it into the form that records store.
 * Each parser first demands the exact set of keys, then hands text to the time library and turns
 * its rejections into a `ScheduleInputError`. Cron and rrule text becomes a `Recurrence`, which
 * also serves stored records; those callers wrap the call in `readStored`, since the errors thrown
 * here blame the input.
 */
import {
  canonicalizeTimeZone,
  Cron,
  parseLocalCalendar,
  parseOffsetInstant,
  type Recurrence,
  type RecurrenceResult,
  resolveLocalInstant,
  RRule,
  type RRuleOptions,
} from "@quorvane-ai/kiv-schedule-time";
import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import { invalidRule, ScheduleInputError } from "./errors.ts";
import type { CronRule, DailyRule, WeeklyRule } from "./record.ts";

const NOT_A_DATE = "The at value must be a real ISO calendar date and time.";

const OFFSET_REFUSALS = {
  not_rfc3339:
    "at must use YYYY-MM-DDTHH:mm:ss with optional 1-3 digit fractional seconds and an explicit Z or numeric offset.",
  invalid_numeric_offset: "The at numeric offset is invalid.",
  not_a_calendar_date: NOT_A_DATE,
  out_of_range: NOT_A_DATE,
};

const LOCAL_REFUSALS = {
  malformed: "Local at requires date YYYY-MM-DD and time HH:mm:ss with optional one-to-three digit milliseconds.",
  not_a_calendar_date: NOT_A_DATE,
  out_of_range: "The local at value must be a real ISO calendar date and time.",
};

/**
 * `as const` keeps the literal types; as plain strings the values would not fit
 * `ScheduleInputCode`.
 */
const RECURRENCE_CODES = {
  syntax: "invalid_rule",
  time_zone: "invalid_time_zone",
  density: "frequency_too_high",
} as const;

/**
 * Both forms end as one epoch number, so 12:05Z and 20:05+08:00 on the same day give the same
 * result. Whether it lies in the future is not checked here.
 */
export function parseAtInput(at: unknown): number {
  if (isRecord(at)) return parseLocalAt(at);
  if (typeof at !== "string") throw invalidRule("at must be an explicit-offset string or local calendar object.");
  const instant = parseOffsetInstant(at);
  if (instant.kind === "rejected") throw invalidRule(OFFSET_REFUSALS[instant.reason]);
  return instant.epoch;
}

export function parseDailyInput(daily: unknown): DailyRule {
  if (!hasExactly(daily, ["time", "time_zone"]) || typeof daily.time !== "string") {
    throw invalidRule(
      "daily must contain exactly time and time_zone, with time HH:mm:ss and optional 1-3 fractional digits.",
    );
  }
  // The zone's type is checked before the time, but its name only after it. That order decides
  // which error a caller sees when both are wrong.
  const zone = zoneText(daily.time_zone);
  return { time: timeOfDay(daily.time), timeZone: canonicalZone(zone) };
}

export function parseWeeklyInput(weekly: unknown): WeeklyRule {
  if (!hasExactly(weekly, ["time", "time_zone", "weekdays"]) || typeof weekly.time !== "string") {
    throw invalidRule(
      "weekly must contain exactly time, time_zone, and weekdays, with time HH:mm:ss and optional 1-3 fractional digits.",
    );
  }
  // Without `weekdays`, the rest has exactly the two keys that `parseDailyInput` demands.
  const { weekdays, ...daily } = weekly;
  return { ...parseDailyInput(daily), weekdays: normalizeWeekdays(weekdays) };
}

export function parseCronInput(cron: unknown): CronRule {
  if (!hasExactly(cron, ["expression", "time_zone"]) || typeof cron.expression !== "string") {
    throw invalidRule("cron must contain exactly expression and time_zone, with a five-field cron expression.");
  }
  const zone = zoneText(cron.time_zone);
  // Parsed under UTC so that a refusal here concerns the expression alone; the real zone is
  // checked next. The rule's own `expression` is stored, not the text as typed.
  const { expression } = cronRecurrence({ expression: cron.expression, timeZone: "UTC" });
  return { expression, timeZone: canonicalZone(zone) };
}

/**
 * Gives a frozen, ascending copy and leaves the input untouched: [7, 1, 6] becomes [1, 6, 7]. A
 * repeated day is refused, not dropped.
 */
export function normalizeWeekdays(weekdays: unknown): readonly number[] {
  if (!Array.isArray(weekdays) || weekdays.length === 0) {
    throw invalidRule("weekly.weekdays must be a non-empty array of ISO weekday numbers.");
  }
  const seen = new Set<number>();
  for (const day of weekdays as unknown[]) {
    if (typeof day !== "number" || !Number.isInteger(day) || day < 1 || day > 7) {
      throw invalidRule("Each weekly.weekdays entry must be an integer from 1 (Monday) through 7 (Sunday).");
    }
    if (seen.has(day)) throw invalidRule(`weekly.weekdays must not repeat weekday ${day}.`);
    seen.add(day);
  }
  return Object.freeze([...seen].sort((a, b) => a - b));
}

export function cronRecurrence({ expression, timeZone }: CronRule): Recurrence {
  return accepted(Cron.parse(expression, timeZone));
}

export function rruleRecurrence(text: unknown, options?: RRuleOptions): Recurrence {
  if (typeof text !== "string") throw invalidRule("rrule must be a string.");
  return accepted(RRule.parse(text, options));
}

/**
 * Equal counts plus the presence of each key leave no room for extras, provided that `keys` has no
 * duplicates. An object with `kind`, `at` and `every_seconds` fails against `kind` and `at`, three
 * keys against two.
 */
export function hasExactly(value: unknown, keys: readonly string[]): value is Record<string, unknown> {
  return isRecord(value) && Object.keys(value).length === keys.length && keys.every((key) => Object.hasOwn(value, key));
}

function parseLocalAt(at: unknown): number {
  if (!hasExactly(at, ["date", "time", "time_zone"])) {
    throw invalidRule("Local at must contain exactly date, time, and time_zone.");
  }
  if (typeof at.date !== "string" || typeof at.time !== "string") {
    throw invalidRule("Local at date and time must be strings.");
  }
  const zone = zoneText(at.time_zone);
  const local = parseLocalCalendar(at.date, at.time);
  if (local.kind === "rejected") throw invalidRule(LOCAL_REFUSALS[local.reason]);
  // No instant comes back for a time that the clocks skip, such as 02:30 in Berlin on 30 March
  // 2025. A single date has no later day to move to, so it is refused, whereas a daily rule passes
  // over that day.
  const instant = resolveLocalInstant(local.time, canonicalZone(zone));
  if (instant === undefined)
    throw invalidRule("The local at time does not exist in its time zone: the clocks skip it.");
  return instant;
}

function timeOfDay(time: string): string {
  // The calendar parser needs a date as well. This one is a filler, and only the time is kept.
  const local = parseLocalCalendar("2000-01-01", time);
  if (local.kind === "rejected") {
    throw invalidRule("time must be a real time of day, HH:mm:ss with optional 1-3 fractional digits.");
  }
  // Three digits in each case, so "02:30:00" is stored as "02:30:00.000" and equal times are equal
  // texts.
  return Temporal.PlainTime.from(local.time).toString({ fractionalSecondDigits: 3 });
}

function zoneText(zone: unknown): string {
  if (typeof zone !== "string") throw new ScheduleInputError("invalid_time_zone", "time_zone must be a string.");
  return zone;
}

function canonicalZone(zone: string): string {
  const result = canonicalizeTimeZone(zone);
  if (result.kind === "accepted") return result.timeZone;
  const message =
    result.reason === "not_canonical_shape"
      ? "time_zone must resolve to UTC or an IANA Area/Location name."
      : "time_zone must be UTC or a valid IANA Area/Location name.";
  // An empty options object leaves the error without a `cause` property, where `cause: undefined`
  // would create one.
  throw new ScheduleInputError("invalid_time_zone", message, "cause" in result ? { cause: result.cause } : {});
}

/**
 * Unwraps a parsed rule or throws. The library's `detail` becomes the message that callers read.
 */
function accepted(result: RecurrenceResult): Recurrence {
  if (result.kind === "accepted") return result.rule;
  const options = "cause" in result ? { cause: result.cause } : {};
  throw new ScheduleInputError(RECURRENCE_CODES[result.reason], result.detail, options);
}
