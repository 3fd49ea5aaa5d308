/*
 * Works out which occurrence a due recurring record delivers now, and when it is next due. Every
 * path goes through `dueTarget`, which refuses a dispatch before the saved target. Plain intervals
 * are then plain arithmetic, cron and rrule records ask their parsed rule, and daily and weekly
 * records search local calendar days.
 */
import {
  formatFourDigitYearInstant,
  isFourDigitYearInstant,
  localTimeOf,
  type Occurrence,
  occurrenceOf,
} from "@quorvane-ai/kiv-schedule-time";
import { latestDueOccurrence, nextMatchingTarget } from "./day-targets.ts";
import { readStored, ScheduleLogError } from "./errors.ts";
import type { EveryScheduleRecord, RecurringScheduleRecord } from "./record.ts";
import { cronRecurrence, rruleRecurrence } from "./selectors.ts";

/** What a dispatch at `acceptedAt` delivers, and what comes after it. Missed occurrences collapse into the latest. */
export function resolveRecurringOccurrence(record: RecurringScheduleRecord, acceptedAt: number): Occurrence {
  if (record.kind === "every") return resolveEveryOccurrence(record, acceptedAt);
  const saved = dueTarget(record.kind, record.scheduledAt, acceptedAt);
  if (record.kind === "cron" || record.kind === "rrule") {
    const parse = () => (record.kind === "cron" ? cronRecurrence(record) : rruleRecurrence(record.rrule));
    // Only parsing runs inside `readStored`, so a stored rule that no longer parses is reported as
    // a damaged log and not as bad input.
    return readStored(`schedule ${record.kind}`, parse).resolve(record.scheduledAt, acceptedAt);
  }
  const latest = latestDueOccurrence(record, acceptedAt, saved);
  // The day is read in the record's zone, as 23:30 UTC is already the next day in Berlin.
  const deliveredOn = localTimeOf(latest, record.timeZone).toPlainDate();
  return occurrenceOf(latest, nextMatchingTarget(record, acceptedAt, deliveredOn));
}

export function resolveEveryOccurrence(
  { everySeconds, scheduledAt }: Pick<EveryScheduleRecord, "everySeconds" | "scheduledAt">,
  acceptedAt: number,
): Occurrence {
  const saved = dueTarget("every", scheduledAt, acceptedAt);
  const interval = everySeconds * 1000;
  if (!Number.isSafeInteger(interval) || interval <= 0) {
    throw new ScheduleLogError("every interval milliseconds must be a positive safe integer");
  }
  // Saved 28 March 13:00, hourly, accepted 30 March 12:10: 47 whole hours fit, so the latest is 30
  // March 12:00.
  const latest = saved + Math.floor((acceptedAt - saved) / interval) * interval;
  // Also true of a `scheduledAt` that is no instant.
  if (!(latest >= saved && latest <= acceptedAt)) {
    throw new ScheduleLogError("every occurrence arithmetic must stay within the accepted interval");
  }
  return occurrenceOf(latest, formatFourDigitYearInstant(latest + interval));
}

function dueTarget(kind: string, scheduledAt: string, acceptedAt: number): number {
  if (!isFourDigitYearInstant(acceptedAt)) {
    throw new ScheduleLogError(`${kind} acceptedAt must be a representable four-digit-year instant`);
  }
  const saved = Date.parse(scheduledAt);
  if (acceptedAt < saved) throw new ScheduleLogError(`${kind} dispatch cannot precede the active scheduledAt`);
  return saved;
}
