/*
 * Checks a value read back from a log and returns a deeply frozen copy of it as a schedule record,
 * or throws. The kind is settled first, because it picks the expected members and their check from
 * `KINDS`; the shared texts, the kind's own check and the instant follow. Rules are run through
 * parsers that the builders use as well, and must come out just as they were stored. `ensure`
 * makes the refusals and narrows the types for the lines after it.
 */
import { fourDigitYearEpoch } from "@quorvane-ai/kiv-schedule-time";
import { deepFreeze, isRecord } from "@quorvane-ai/kiv-util-values";
import { isSafeInteger } from "./builders.ts";
import { readStored, ScheduleLogError } from "./errors.ts";
import { MAX_TITLE_LENGTH, MIN_EVERY_SECONDS, type ScheduleRecord } from "./record.ts";
import { hasExactly, normalizeWeekdays, parseCronInput, parseDailyInput, rruleRecurrence } from "./selectors.ts";
import { REQUIRED_TITLE_MESSAGE } from "./texts.ts";

type Kind = ScheduleRecord["kind"];
type Stored = Record<string, unknown>;

const NON_CANONICAL_INSTANT_MESSAGE = "scheduledAt must be a canonical four-digit-year RFC 3339 UTC instant";

/** The members that each kind has of its own, and their check. A zone is checked, but keeps its stored name. */
const KINDS: Readonly<Record<Kind, { keys: readonly string[]; check(stored: Stored): void }>> = {
  after: {
    keys: ["afterSeconds"],
    check: ({ afterSeconds }) =>
      ensure(isSafeInteger(afterSeconds) && afterSeconds > 0, "afterSeconds must be a positive safe integer"),
  },
  at: { keys: [], check() {} },
  every: {
    keys: ["everySeconds"],
    // The interval must stay a safe integer in milliseconds too: 9,007,199,254,740 seconds pass,
    // one more doesn't.
    check: ({ everySeconds: seconds }) =>
      ensure(
        isSafeInteger(seconds) && seconds >= MIN_EVERY_SECONDS && isSafeInteger(seconds * 1000),
        `everySeconds must be a safe integer of at least ${MIN_EVERY_SECONDS}`,
      ),
  },
  daily: { keys: ["time", "timeZone"], check: (stored) => checkTimeOfDay("daily", stored) },
  weekly: {
    keys: ["time", "timeZone", "weekdays"],
    check(stored) {
      checkTimeOfDay("weekly", stored);
      const weekdays = readStored("weekly schedule", () => normalizeWeekdays(stored.weekdays));
      // Arrays turn into comma-separated text, so a stored [3, 1] gives "3,1", differs from the
      // normalized "1,3" and is refused.
      ensure(String(weekdays) === String(stored.weekdays), "weekly weekdays must be in ascending order");
    },
  },
  cron: {
    keys: ["expression", "timeZone"],
    check({ expression, timeZone }) {
      const areTexts = typeof expression === "string" && typeof timeZone === "string";
      ensure(areTexts, "cron expression and timeZone must be strings");
      // The parser expects the input's name `time_zone`, while records say `timeZone`.
      const parsed = readStored("cron schedule", () => parseCronInput({ expression, time_zone: timeZone }));
      ensure(parsed.expression === expression, "cron expression must be canonical");
    },
  },
  rrule: {
    keys: ["rrule"],
    check({ rrule }) {
      ensure(typeof rrule === "string", "schedule rrule must be a string");
      // No option for new rules is passed, so a stored rule isn't held to the stricter check made
      // at creation.
      const { expression } = readStored("schedule rrule", () => rruleRecurrence(rrule));
      ensure(expression === rrule, "schedule rrule must be normalized");
    },
  },
};

/** Checks a record that was read back. It repairs nothing: what a builder would not have written is refused. */
export function decodeScheduleRecord(value: unknown): ScheduleRecord {
  ensure(isRecord(value), "schedule record must be an object");
  const { id, kind, title, prompt, scheduledAt } = value;
  // This must come before `KINDS[kind]` is read, which would be undefined for an unknown kind.
  ensure(isKind(kind), 'schedule kind must be "after", "at", "every", "daily", "weekly", "cron", or "rrule"');
  const leading = ["id", "kind", "title", "prompt", ...KINDS[kind].keys];
  const keys = [...leading, "scheduledAt"];
  ensure(hasExactly(value, keys), `${kind} schedule must contain exactly ${leading.join(", ")}, and scheduledAt`);

  // Blank, too long and untrimmed are tested in this order, so a title of spaces is reported as
  // missing and not as untrimmed.
  ensure(typeof title === "string" && title.trim() !== "", REQUIRED_TITLE_MESSAGE);
  ensure(title.length <= MAX_TITLE_LENGTH, `title must be at most ${MAX_TITLE_LENGTH} characters`);
  ensure(title.trim() === title, "title must be a trimmed string");
  ensure(isTrimmedText(prompt), `${kind === "rrule" ? "schedule" : kind} prompt must be non-empty and already trimmed`);
  KINDS[kind].check(value);
  ensure(isTrimmedText(id), "schedule id must be a non-empty trimmed string");
  checkScheduledAt(scheduledAt);
  // Members are cloned because `deepFreeze` would otherwise freeze the caller's own `weekdays`
  // array. Their order follows `keys`, whatever it was in the stored value.
  const record = Object.fromEntries(keys.map((key) => [key, structuredClone(value[key])]));
  return deepFreeze(record) as unknown as ScheduleRecord;
}

export function ensure(holds: boolean, message: string): asserts holds {
  if (!holds) throw new ScheduleLogError(message);
}

function isKind(kind: unknown): kind is Kind {
  // With `in` instead of `hasOwn`, inherited names such as "toString" would pass as kinds.
  return typeof kind === "string" && Object.hasOwn(KINDS, kind);
}

function isTrimmedText(value: unknown): boolean {
  return typeof value === "string" && value !== "" && value.trim() === value;
}

function checkTimeOfDay(kind: string, { time, timeZone }: Stored): void {
  ensure(typeof time === "string" && typeof timeZone === "string", `${kind} time and timeZone must be strings`);
  // Serves weekly rules as well, since their time and zone have the same form. A stored "09:00"
  // can't pass, as it lacks the seconds of the normalized form.
  const parsed = readStored(`${kind} schedule`, () => parseDailyInput({ time, time_zone: timeZone }));
  ensure(parsed.time === time, `${kind} time must be normalized to HH:mm:ss.SSS`);
}

function checkScheduledAt(scheduledAt: unknown): void {
  ensure(typeof scheduledAt === "string", NON_CANONICAL_INSTANT_MESSAGE);
  const instant = fourDigitYearEpoch(scheduledAt);
  if (instant.kind === "accepted") return;
  // Throws for a date that doesn't exist; other reasons go on to the general message below.
  ensure(instant.reason !== "not_a_calendar_date", "scheduledAt is not a real UTC calendar instant");
  throw new ScheduleLogError(NON_CANONICAL_INSTANT_MESSAGE);
}
