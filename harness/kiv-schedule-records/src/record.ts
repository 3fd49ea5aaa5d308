/*
 * Declares the stored forms of a schedule: a common base joined with the fields of one rule.
 * `kind` tells the forms apart, so a check of it gives access to the matching fields.
 */
import { type Brand, brandString } from "@quorvane-ai/kiv-brand";

export type ScheduleId = Brand<string, "ScheduleId">;
export const ScheduleId = (text: string): ScheduleId => brandString(text);

/**
 * Counted after trimming.
 */
export const MAX_TITLE_LENGTH = 120;
export const MIN_EVERY_SECONDS = 60;

interface RecordOf<Kind extends string> {
  readonly id: ScheduleId;
  readonly kind: Kind;
  readonly title: string;
  /** What is delivered. */
  readonly prompt: string;
  /** The next occurrence to deliver, as a canonical instant text. */
  readonly scheduledAt: string;
}

export interface DailyRule {
  /** HH:mm:ss.SSS */
  readonly time: string;
  readonly timeZone: string;
}

export interface WeeklyRule extends DailyRule {
  /** Ascending, from 1 (Monday) to 7 (Sunday). */
  readonly weekdays: readonly number[];
}

export interface CronRule {
  readonly expression: string;
  readonly timeZone: string;
}

/**
 * `scheduledAt` already holds the fixed instant; `afterSeconds` is not needed to find it again.
 */
export type AfterScheduleRecord = RecordOf<"after"> & { readonly afterSeconds: number };
export type AtScheduleRecord = RecordOf<"at">;
export type EveryScheduleRecord = RecordOf<"every"> & { readonly everySeconds: number };
export type DailyScheduleRecord = RecordOf<"daily"> & DailyRule;
export type WeeklyScheduleRecord = RecordOf<"weekly"> & WeeklyRule;
export type CronScheduleRecord = RecordOf<"cron"> & CronRule;
/**
 * The zone is part of the rule text, so there is no `timeZone` member to read.
 */
export type RRuleScheduleRecord = RecordOf<"rrule"> & { readonly rrule: string };

export type RecurringScheduleRecord =
  | EveryScheduleRecord
  | DailyScheduleRecord
  | WeeklyScheduleRecord
  | CronScheduleRecord
  | RRuleScheduleRecord;

/** What to say, and when. */
export type ScheduleRecord = AfterScheduleRecord | AtScheduleRecord | RecurringScheduleRecord;

/**
 * One-time kinds are the ones listed, so a new kind counts as recurring unless it is added here.
 */
export function isRecurring(record: ScheduleRecord): record is RecurringScheduleRecord {
  return record.kind !== "after" && record.kind !== "at";
}
