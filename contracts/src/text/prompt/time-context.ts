import { recordOf, textOf } from "../lenient.ts";

export interface LocalParts {
  /** "YYYY-MM-DD" */
  date: string;
  /** "00" to "23" */
  hour: string;
  weekday: string;
  /** From UTC, as in "+08:00". */
  offset: string;
}

export interface TimeContextItem {
  id: string;
  kind: "time";
  source_ref: "clock";
  sensitivity: "internal";
  content: string;
  bytes: number;
}

export const TIME_CONTEXT_ID = "time_context";

const WEEKDAYS = new Map(
  Object.entries({ Sun: "周日", Mon: "周一", Tue: "周二", Wed: "周三", Thu: "周四", Fri: "周五", Sat: "周六" }),
);
const TAIL_ORDER = ["time", "recent", "retrieved", "attachments", "turn"] as const;

export type VolatileTailParts = { [Part in (typeof TAIL_ORDER)[number]]?: string | undefined };

/** The company's zone when it is one, else the host's, else the machine's. */
export function resolveTimeZone(companyTz?: string | null, hostTz?: string | null): string {
  const given = [companyTz, hostTz].map((zone) => textOf(zone).trim()).find(isTimeZone);
  return given ?? [new Intl.DateTimeFormat().resolvedOptions().timeZone].find(isTimeZone) ?? "UTC";
}

/** An instant of the server's own clock in a zone that `resolveTimeZone` gave. */
export function localParts(iso: string, zone: string): LocalParts {
  const parts = formatIn(zone).formatToParts(new Date(iso));
  const part = (type: Intl.DateTimeFormatPartTypes): string => parts.find((one) => one.type === type)?.value ?? "";
  return {
    date: `${part("year").padStart(4, "0")}-${part("month")}-${part("day")}`,
    hour: part("hour"),
    weekday: WEEKDAYS.get(part("weekday")) ?? "",
    offset: part("timeZoneName").replace("GMT", "") || "+00:00",
  };
}

/** Tells a model the time, to the hour: a line that changed every minute would spoil the provider's prompt cache. */
export function timeContextText({ now, zone }: { now: string; zone: string }): string {
  const { date, hour, weekday, offset } = localParts(now, zone);
  return `现在是 ${date}（${weekday}）${hour}:00 前后，公司时区 ${zone}（UTC${offset}）。没写时区的日期和时间都按这个时区理解。`;
}

export function timeContextItem(input: {
  now: string;
  companyTz: string | null | undefined;
  hostTz?: string | undefined;
}): TimeContextItem {
  const content = timeContextText({ now: input.now, zone: resolveTimeZone(input.companyTz, input.hostTz) });
  const bytes = new TextEncoder().encode(content).length;
  return { id: TIME_CONTEXT_ID, kind: "time", source_ref: "clock", sensitivity: "internal", content, bytes };
}

/** What changes from turn to turn, in its fixed order. It ends the prompt, so that all before it can be cached. */
export function volatileTail(parts: VolatileTailParts): string {
  return TAIL_ORDER.map((name) => textOf(recordOf(parts)[name]))
    .filter((part) => part.trim() !== "")
    .join("\n\n");
}

/** Making a format costs far more than using it, and every run asks for its company's. */
let lastFormat: { zone: string; format: Intl.DateTimeFormat } | undefined;

function formatIn(zone: string): Intl.DateTimeFormat {
  if (lastFormat?.zone === zone) return lastFormat.format;
  const format = new Intl.DateTimeFormat("en-US", {
    timeZone: zone,
    calendar: "gregory",
    year: "numeric",
    month: "2-digit",
    day: "2-digit",
    hour: "2-digit",
    hourCycle: "h23",
    weekday: "short",
    timeZoneName: "longOffset",
  });
  lastFormat = { zone, format };
  return format;
}

function isTimeZone(zone: string | undefined): boolean {
  if (!zone) return false;
  try {
    formatIn(zone);
    return true;
  } catch {
    // Refusing a name is the only way in which `Intl` says that it doesn't know it.
    return false;
  }
}
