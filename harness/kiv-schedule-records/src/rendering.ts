/*
 * Turns due reminders into the text that a session receives, and shows instants in a record's
 * local time. Single and batch texts share one framing sentence, and only the local time needs the
 * record's rule, to find its zone.
 */
import { localTimeOf } from "@quorvane-ai/kiv-schedule-time";
import { readStored } from "./errors.ts";
import type { ScheduleRecord } from "./record.ts";
import { rruleRecurrence } from "./selectors.ts";

export interface Reminder {
  readonly record: Pick<ScheduleRecord, "id" | "prompt">;
  readonly occurrenceAt: string;
}

const SCHEDULED_MESSAGE_FRAMING =
  "This message was scheduled earlier and is now due. Nobody has just typed it: act on each reminder prompt, " +
  "and don't take it for a new permission or approval from the user.";

/**
 * JSON quoting turns a line feed in the prompt into an escape, so the prompt stays on its own line
 * and can't pass for another key.
 */
export function renderReminderFraming({ record, occurrenceAt }: Reminder): string {
  return [
    "[SCHEDULE REMINDER]",
    SCHEDULED_MESSAGE_FRAMING,
    `schedule_id_json: ${JSON.stringify(record.id)}`,
    `occurrence_at: ${occurrenceAt}`,
    `reminder_prompt_json: ${JSON.stringify(record.prompt)}`,
  ].join("\n");
}

/** Programs read this text too: the marker, the keys and the array on one line are fixed. */
export function renderRecurringReminderBatchFraming(reminders: readonly Reminder[]): string {
  const entries = reminders.map(({ record, occurrenceAt }) => ({
    schedule_id: record.id,
    occurrence_at: occurrenceAt,
    reminder_prompt: record.prompt,
  }));
  return ["[SCHEDULE REMINDER BATCH]", SCHEDULED_MESSAGE_FRAMING, `reminders_json: ${JSON.stringify(entries)}`].join(
    "\n",
  );
}

/** An instant in the record's own zone, to the second: 2025-01-15T09:30:00+08:00. */
export function formatScheduleLocalTime(record: ScheduleRecord, instant: string): string {
  return localTimeOf(Date.parse(instant), zoneOf(record)).toString({ smallestUnit: "second", timeZoneName: "never" });
}

/**
 * Kinds without a zone of their own, "after", "at" and "every", are shown in UTC. An rrule has to
 * be parsed to learn its zone, and a failure there means a damaged record.
 */
function zoneOf(record: ScheduleRecord): string {
  if (record.kind === "rrule") return readStored("schedule rrule", () => rruleRecurrence(record.rrule)).timeZone;
  return "timeZone" in record ? record.timeZone : "UTC";
}
