/*
 * Translates between timings as callers write them and schedule records. A timing's outer shape is
 * checked first, then its `kind` picks the builder that makes a record. In the other direction a
 * record gives back a timing, which lets an edit compare old and new rules or rebuild a record
 * from the present moment.
 */
import { isPlainJsonRecord } from "@quorvane-ai/kiv-util-values";
import {
  createAfterScheduleRecord,
  createAtScheduleRecord,
  createCronScheduleRecord,
  createDailyScheduleRecord,
  createEveryScheduleRecord,
  createRRuleScheduleRecord,
  createWeeklyScheduleRecord,
} from "./builders.ts";
import { invalidRule } from "./errors.ts";
import type { ScheduleId, ScheduleRecord } from "./record.ts";
import {
  hasExactly,
  parseAtInput,
  parseCronInput,
  parseDailyInput,
  parseWeeklyInput,
  rruleRecurrence,
} from "./selectors.ts";

interface DailyInput {
  readonly time: string;
  readonly time_zone: string;
}

/** A timing as people and models give it. */
export type TimingInput =
  | { readonly kind: "after"; readonly after_seconds: number }
  | { readonly kind: "at"; readonly at: string | (DailyInput & { readonly date: string }) }
  | { readonly kind: "every"; readonly every_seconds: number }
  | { readonly kind: "daily"; readonly daily: DailyInput }
  | { readonly kind: "weekly"; readonly weekly: DailyInput & { readonly weekdays: readonly number[] } }
  | { readonly kind: "cron"; readonly cron: { readonly expression: string; readonly time_zone: string } }
  | { readonly kind: "rrule"; readonly rrule: string };

/**
 * The one key that may stand beside `kind`. Typed by kind, so a new kind needs an entry here.
 */
const SELECTORS: Readonly<Record<TimingInput["kind"], string>> = {
  after: "after_seconds",
  at: "at",
  every: "every_seconds",
  daily: "daily",
  weekly: "weekly",
  cron: "cron",
  rrule: "rrule",
};

/** Checks the outer shape. What the selector holds is checked by whoever reads it. */
export function validateTiming(value: unknown): TimingInput {
  // Going through the entries, instead of looking up the given kind, keeps a name such as
  // "constructor" from finding an inherited member.
  const isTiming = Object.entries(SELECTORS).some(
    ([kind, selector]) => hasExactly(value, ["kind", selector]) && isPlainJsonRecord(value) && value.kind === kind,
  );
  if (!isTiming) throw invalidRule("timing must contain exactly kind and its matching selector.");
  return value as TimingInput;
}

/**
 * `input` is checked here even when the caller has a typed timing, so it may come straight from
 * outside. The first occurrence is counted from `now`.
 */
export function createScheduleRecord(
  id: ScheduleId,
  title: string,
  prompt: string,
  input: unknown,
  now: number,
): ScheduleRecord {
  const timing = validateTiming(input);
  switch (timing.kind) {
    case "after":
      return createAfterScheduleRecord(id, prompt, timing.after_seconds, now, title);
    case "at":
      return createAtScheduleRecord(id, prompt, timing.at, now, title);
    case "every":
      return createEveryScheduleRecord(id, prompt, timing.every_seconds, now, title);
    case "daily":
      return createDailyScheduleRecord(id, prompt, timing.daily, now, title);
    case "weekly":
      return createWeeklyScheduleRecord(id, prompt, timing.weekly, now, title);
    case "cron":
      return createCronScheduleRecord(id, prompt, timing.cron, now, title);
    case "rrule":
      // This builder takes the title before the prompt, unlike the others. Both are strings, so a
      // swap would compile.
      return createRRuleScheduleRecord(id, title, prompt, timing.rrule, now);
  }
}

/** An "after" record has become a fixed instant. */
export function timingOf(record: ScheduleRecord): TimingInput {
  switch (record.kind) {
    case "after":
    case "at":
      return { kind: "at", at: record.scheduledAt };
    case "every":
      // Only the interval is kept, not the phase: a record rebuilt from this timing counts from
      // the new `now`.
      return { kind: "every", every_seconds: record.everySeconds };
    case "daily":
      return { kind: "daily", daily: { time: record.time, time_zone: record.timeZone } };
    case "weekly":
      return { kind: "weekly", weekly: { time: record.time, time_zone: record.timeZone, weekdays: record.weekdays } };
    case "cron":
      return { kind: "cron", cron: { expression: record.expression, time_zone: record.timeZone } };
    case "rrule":
      return { kind: "rrule", rrule: record.rrule };
  }
}

/** Two timings mean the same when these forms are structurally equal. */
export function normalizedTiming(input: unknown): object {
  // Needs to accept stored values as well as fresh input, since an edit passes both through here.
  const timing = validateTiming(input);
  switch (timing.kind) {
    case "after":
    case "every":
      // Numbers are compared as given; their range is not checked here. An "after" timing never
      // equals that of a stored record, which `timingOf` turns into "at", so sending one sets a
      // new time.
      return timing;
    case "at":
      return { kind: "at", at: parseAtInput(timing.at) };
    case "daily":
      // "02:30:00" and the stored "02:30:00.000" both end with three digits and compare equal.
      return { kind: "daily", daily: parseDailyInput(timing.daily) };
    case "weekly":
      return { kind: "weekly", weekly: parseWeeklyInput(timing.weekly) };
    case "cron":
      return { kind: "cron", cron: parseCronInput(timing.cron) };
    case "rrule":
      // Compares the parsed rule's expression, not the text as typed.
      return { kind: "rrule", rrule: rruleRecurrence(timing.rrule).expression };
  }
}
