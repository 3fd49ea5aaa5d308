/*
 * Answers when a stored schedule record fires next, and compares timings by asking that question
 * repeatedly. `nextOfRule` chooses the calculation by the record's kind and turns a thrown error
 * into undefined, which callers read as the end of the series. The scheduler's port, the gap
 * measurement and the old side of `sameOccurrences` all go through it, while `sameUpcoming` asks
 * two parsed rules directly.
 */
import type { RulesPort } from "@plenvaro/schedule/scheduling";
import {
  createScheduleRecord,
  resolveEveryOccurrence,
  type ScheduleRecord,
  timingOf,
} from "@quorvane-ai/kiv-schedule-records";
import { readRecord } from "./records.ts";
import { parseRRule } from "./rrule-text.ts";

const VERIFY_STEPS = 24;
const GAPS_MEASURED = 3;

/** The first occurrence strictly after an instant. */
type Next = (afterMs: number) => string | undefined;

export const SCHEDULE_RULES: RulesPort = {
  first(rule, nowMs) {
    const record = readRecord(rule);
    // An occurrence exactly at `nowMs` counts as past, so the following one is worked out.
    return Date.parse(record.scheduledAt) > nowMs ? record.scheduledAt : nextOfRule(record, nowMs);
  },
  next: (rule, afterMs) => nextOfRule(readRecord(rule), afterMs),
};

/** Nothing for a one-off, and for a rule that has no occurrence left or can't be read. */
export function nextOfRule(record: ScheduleRecord, afterMs: number): string | undefined {
  try {
    switch (record.kind) {
      case "daily":
      case "weekly":
      case "cron":
        // Nothing but `scheduledAt` is used of this record, so its title and prompt are fillers.
        // `afterMs` takes the place of the current time.
        return createScheduleRecord(record.id, "probe", "probe", timingOf(record), afterMs).scheduledAt;
      case "every":
        if (Date.parse(record.scheduledAt) > afterMs) return record.scheduledAt;
        return resolveEveryOccurrence(record, afterMs).nextScheduledAt;
      case "rrule":
        return parseRRule(record.rrule)?.next(afterMs);
      default:
        return undefined;
    }
  } catch {
    // The builders throw where no later occurrence can be written.
    return undefined;
  }
}

/** Among its first occurrences. */
export function shortestGapSeconds(record: ScheduleRecord): number | undefined {
  const gaps: number[] = [];
  // The stored occurrence is the first point. Points at 0, 60, 180 and 240 seconds give gaps of
  // 60, 120 and 60, so the answer is 60.
  for (let at = Date.parse(record.scheduledAt); gaps.length < GAPS_MEASURED;) {
    const next = nextOfRule(record, at);
    if (next === undefined) break;
    gaps.push((Date.parse(next) - at) / 1000);
    at = Date.parse(next);
  }
  return gaps.length > 0 ? Math.min(...gaps) : undefined;
}

export function sameOccurrences(old: ScheduleRecord, expression: string, fromMs: number, toleranceMs = 0): boolean {
  const rule = parseRRule(expression);
  return (
    rule !== undefined &&
    agree(
      (at) => nextOfRule(old, at),
      (at) => rule.next(at),
      fromMs,
      toleranceMs,
    )
  );
}

export function sameUpcoming(one: string, other: string, fromMs: number): boolean {
  const [a, b] = [parseRRule(one), parseRRule(other)];
  return (
    a !== undefined &&
    b !== undefined &&
    agree(
      (at) => a.next(at),
      (at) => b.next(at),
      fromMs,
      0,
    )
  );
}

function agree(nextOfOne: Next, nextOfOther: Next, fromMs: number, toleranceMs: number): boolean {
  let at = fromMs;
  for (let step = 0; step < VERIFY_STEPS; step += 1) {
    const [one, other] = [nextOfOne(at), nextOfOther(at)];
    // Two series that end at the same step agree; one that ends earlier doesn't.
    if (one === undefined || other === undefined) return one === other;
    if (Math.abs(Date.parse(one) - Date.parse(other)) > toleranceMs) return false;
    // Going on from the later of the two keeps a pair within the tolerance from being met twice.
    // From 10:00:00.000, a series at 10:00:00.400 would give that same occurrence again while the
    // other moved on.
    at = Math.max(Date.parse(one), Date.parse(other));
  }
  return true;
}
