import { speaksOfStartDate } from "../words.ts";
import { sameUpcoming } from "./occurrences.ts";
import { partsOf, startDateOf, WEEKDAY_CODES, withParts, withStartDate } from "./rrule-text.ts";

export interface SettledStart {
  rrule: string;
  /** The start date that was kept, against the one that was asked for. */
  kept?: { kept: string; asked: string };
}

const BY_THE_CALENDAR = ["DAILY", "WEEKLY", "MONTHLY", "YEARLY"];

/**
 * A model that changes a rule's time tends to write a new start date with it, which can skip or shift occurrences.
 * That date holds only when the person spoke of it. Both texts are rules that the parser took.
 */
export function settleStartDate(next: string, old: string, nowMs: number, said: string | undefined): SettledStart {
  const restored = keepStartDate(next, old);
  if (restored === undefined || restored === next) return { rrule: next };
  if (sameUpcoming(next, restored, nowMs)) return { rrule: restored };
  if (said !== undefined && speaksOfStartDate(said)) return { rrule: next };
  return { rrule: restored, kept: { kept: dateText(old), asked: dateText(next) } };
}

/** The new recurrence from the old start date. Nothing for a rule that would change by that, as a counted one does. */
export function keepStartDate(next: string, old: string): string | undefined {
  const [asked, kept, parts] = [startDateOf(next), startDateOf(old), partsOf(next)];
  if (!asked || !kept || parts.has("COUNT") || !BY_THE_CALENDAR.includes(parts.get("FREQ") ?? "")) return undefined;
  return asked === kept ? next : withStartDate(pinDateParts(next, asked), kept);
}

/** Writes out what the rule takes from its start date. */
export function pinDateParts(rrule: string, ymd: string): string {
  const { month, day, dayOfWeek } = Temporal.PlainDate.from(ymd.slice(0, 8));
  const parts = partsOf(rrule);
  const implies = (freq: string, ...names: string[]) =>
    parts.get("FREQ") === freq && !names.some((name) => parts.has(name));
  if (implies("WEEKLY", "BYDAY")) return withParts(rrule, [`BYDAY=${WEEKDAY_CODES[dayOfWeek - 1]}`]);
  if (implies("MONTHLY", "BYMONTHDAY", "BYDAY")) return withParts(rrule, [`BYMONTHDAY=${day}`]);
  if (!implies("YEARLY", "BYWEEKNO", "BYYEARDAY", "BYMONTHDAY", "BYDAY")) return rrule;
  return withParts(rrule, [...(parts.has("BYMONTH") ? [] : [`BYMONTH=${month}`]), `BYMONTHDAY=${day}`]);
}

function dateText(rrule: string): string {
  return (startDateOf(rrule) ?? "").replace(/(\d{4})(\d\d)/, "$1-$2-");
}
