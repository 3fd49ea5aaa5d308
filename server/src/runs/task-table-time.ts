import { resolveTimeZone } from "@plenvaro/contracts/text";

/** What the time cell of a task table's row says. */
export type TableTime =
  | { kind: "at"; ms: number }
  /** A date without a time of day, as "MM-DD". */
  | { kind: "day"; day: string }
  | { kind: "unknown"; raw: string };

export interface TimeNote {
  note: string;
  /** Only for a full time. */
  send_at?: string;
}

/** Gives the zone in which wall-clock times are read. Without one it is the machine's. */
export type ZoneSource = () => string | undefined;

const EPOCH_MS = /^\d{12,13}$/;

// The whole cell has to fit: a time that was read in part would send a post at the wrong hour.
const DATE_TIME = new RegExp(
  String.raw`^(?<year>\d{4}) ?[-/.年] ?(?<month>\d{1,2}) ?[-/.月] ?(?<day>\d{1,2})(?!\d)(?: ?[日号])?` +
    String.raw`(?:[ T]?(?<hour>\d{1,2})(?::(?<minute>\d{2})(?::[0-5]\d)?| ?[点时](?: ?(?<spoken>\d{1,2}) ?分?)?))?$`,
);

export function parseTableTime(text: string, tzOf?: ZoneSource): TableTime {
  const raw = text.trim();
  if (EPOCH_MS.test(raw)) return { kind: "at", ms: Number(raw) };
  const fields = DATE_TIME.exec(raw.normalize("NFKC").replaceAll(/\s+/g, " "))?.groups;
  const time = fields && wallClockOf(fields);
  if (!time) return { kind: "unknown", raw };
  if (fields.hour === undefined) return { kind: "day", day: time.toPlainDate().toPlainMonthDay().toString() };
  return { kind: "at", ms: time.toZonedDateTime(resolveTimeZone(tzOf?.())).epochMilliseconds };
}

/** What the task table shows beside a row. */
export function timeNote(text: string, { nowMs, tzOf }: { nowMs: number; tzOf?: ZoneSource }): TimeNote {
  const time = parseTableTime(text, tzOf);
  if (time.kind === "unknown") return { note: `发布时间「${time.raw}」没看懂，请写成 2026-03-08 10:00 这样` };
  if (time.kind === "day") return { note: `发布时间只写了日期 ${time.day}，没写几点，不会定时发出` };
  const local = Temporal.Instant.fromEpochMilliseconds(time.ms).toZonedDateTimeISO(resolveTimeZone(tzOf?.()));
  const label = local.toPlainDateTime().toString({ smallestUnit: "minute" }).replace("T", " ");
  const note = time.ms > nowMs ? `批准后定在 ${label} 发出` : `发布时间 ${label} 已经过了`;
  return { note, send_at: new Date(time.ms).toISOString() };
}

function wallClockOf(fields: Record<string, string | undefined>): Temporal.PlainDateTime | undefined {
  const { year, month, day, hour = 0, minute = fields.spoken ?? 0 } = fields;
  try {
    return new Temporal.PlainDateTime(Number(year), Number(month), Number(day), Number(hour), Number(minute));
  } catch {
    // Refusing it is how the calendar says that there is no 31 April, and no 24:00.
    return undefined;
  }
}
