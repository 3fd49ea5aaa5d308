export const DAY_MS = 86_400_000;
/** 0001-01-01T00:00:00.000Z */
export const MIN_FOUR_DIGIT_YEAR_MS = -62_135_596_800_000;
/** 9999-12-31T23:59:59.999Z */
export const MAX_FOUR_DIGIT_YEAR_MS = 253_402_300_799_999;

export interface Rejected<Reason extends string> {
  readonly kind: "rejected";
  readonly reason: Reason;
}

export type InstantResult<Reason extends string> =
  | { readonly kind: "accepted"; readonly epoch: number }
  | Rejected<Reason>;

/** A date and a time of day in the ISO calendar, without a zone. */
export interface LocalCalendarTime {
  readonly year: number;
  readonly month: number;
  readonly day: number;
  readonly hour: number;
  readonly minute: number;
  readonly second: number;
  readonly millisecond: number;
}

export type LocalCalendarResult =
  | { readonly kind: "accepted"; readonly time: LocalCalendarTime }
  | Rejected<"malformed" | "out_of_range" | "not_a_calendar_date">;

const DATE = /^(\d{4})-(\d{2})-(\d{2})$/;
const TIME = /^(\d{2}):(\d{2}):(\d{2})(?:\.(\d{1,3}))?$/;
const OFFSET_INSTANT = /^([\d-]+)T([\d:.]+)(?:Z|([+-])(\d{2}):(\d{2}))$/;
const CANONICAL_INSTANT = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}\.\d{3}Z$/;

export function parseLocalCalendar(date: string, time: string): LocalCalendarResult {
  const dateMatch = DATE.exec(date);
  const timeMatch = TIME.exec(time);
  if (!dateMatch || !timeMatch) return { kind: "rejected", reason: "malformed" };
  const [year = 0, month = 0, day = 0] = dateMatch.slice(1).map(Number);
  const [hour = 0, minute = 0, second = 0] = timeMatch.slice(1, 4).map(Number);
  const millisecond = Number((timeMatch[4] ?? "").padEnd(3, "0"));
  if (year === 0 || hour > 23 || minute > 59 || second > 59) return { kind: "rejected", reason: "out_of_range" };
  if (month < 1 || month > 12 || day < 1 || day > new Temporal.PlainYearMonth(year, month).daysInMonth) {
    return { kind: "rejected", reason: "not_a_calendar_date" };
  }
  return { kind: "accepted", time: { year, month, day, hour, minute, second, millisecond } };
}

/** An offset can carry the instant beyond the four-digit years; that is for the caller to check. */
export function parseOffsetInstant(
  value: string,
): InstantResult<"not_rfc3339" | "out_of_range" | "not_a_calendar_date" | "invalid_numeric_offset"> {
  const [, date = "", time = "", sign = "+", hours = "0", minutes = "0"] = OFFSET_INSTANT.exec(value) ?? [];
  const local = parseLocalCalendar(date, time);
  if (local.kind === "rejected") {
    return { kind: "rejected", reason: local.reason === "malformed" ? "not_rfc3339" : local.reason };
  }
  const offsetMs = (Number(hours) * 60 + Number(minutes)) * 60_000;
  // RFC 3339 writes -00:00 for an offset that is unknown.
  if (Number(hours) > 23 || Number(minutes) > 59 || (sign === "-" && offsetMs === 0)) {
    return { kind: "rejected", reason: "invalid_numeric_offset" };
  }
  return { kind: "accepted", epoch: asUtc(local.time) - (sign === "+" ? offsetMs : -offsetMs) };
}

/** Reads the one form in which instants are stored: UTC, with three fraction digits. */
export function fourDigitYearEpoch(value: string): InstantResult<"not_rfc3339" | "not_a_calendar_date"> {
  if (!CANONICAL_INSTANT.test(value)) return { kind: "rejected", reason: "not_rfc3339" };
  const epoch = Date.parse(value);
  // `Date.parse` takes 30 February for a day in March.
  if (formatFourDigitYearInstant(epoch) !== value) return { kind: "rejected", reason: "not_a_calendar_date" };
  return { kind: "accepted", epoch };
}

export function isFourDigitYearInstant(ms: number): boolean {
  return Number.isInteger(ms) && ms >= MIN_FOUR_DIGIT_YEAR_MS && ms <= MAX_FOUR_DIGIT_YEAR_MS;
}

export function formatFourDigitYearInstant(ms: number): string | undefined {
  return isFourDigitYearInstant(ms) ? new Date(ms).toISOString() : undefined;
}

/** The instant at which a clock in UTC shows the time. */
export function asUtc(local: LocalCalendarTime): number {
  return Temporal.PlainDateTime.from(local).toZonedDateTime("UTC").epochMilliseconds;
}

export function localTimeOf(instant: number, zone: string): Temporal.ZonedDateTime {
  return Temporal.Instant.fromEpochMilliseconds(instant).toZonedDateTimeISO(zone);
}

/** A local time that the clocks skip has no instant. One that they repeat means its first. */
export function resolveLocalInstant(local: LocalCalendarTime, zone: string): number | undefined {
  const wanted = Temporal.PlainDateTime.from(local, { overflow: "reject" });
  const placed = wanted.toZonedDateTime(zone, { disambiguation: "earlier" });
  return placed.toPlainDateTime().equals(wanted) ? placed.epochMilliseconds : undefined;
}
