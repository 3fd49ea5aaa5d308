import { DAY_MS } from "@plenvaro/contracts/durations";
import { type Recurrence, RRule } from "@quorvane-ai/kiv-schedule-time";
import { localTimeIn, officialZone } from "./zones.ts";

/** Monday first. */
export const WEEKDAY_CODES = ["MO", "TU", "WE", "TH", "FR", "SA", "SU"];

const HAS_DTSTART = /^DTSTART/im;
const DTSTART_LINE = /^(DTSTART[^:\n]*:)(\d{8})(\S*)/im;
const RRULE_LINE = /^RRULE:(.*)$/im;

/** Nothing for a text that the parser refuses. `strict` is for a new rule. */
export function parseRRule(expression: string, strict = false): Recurrence | undefined {
  const result = RRule.parse(expression, { rejectIneffectiveSetPositions: strict });
  return result.kind === "accepted" ? result.rule : undefined;
}

/** Such as "FREQ" and "WEEKLY", both in upper case. */
export function partsOf(rrule: string): Map<string, string> {
  const parts = (RRULE_LINE.exec(rrule)?.[1] ?? "").trim().toUpperCase().split(";");
  return new Map(parts.map((part) => part.split("=")).map(([name = "", value = ""]) => [name, value]));
}

/** YYYYMMDD. */
export function startDateOf(rrule: string): string | undefined {
  return DTSTART_LINE.exec(rrule)?.[2];
}

export function withStartDate(rrule: string, ymd: string): string {
  return rrule.replace(DTSTART_LINE, (_line, head: string, _date, time: string) => head + ymd + time);
}

export function withParts(rrule: string, parts: readonly string[]): string {
  return rrule.replace(RRULE_LINE, (line) => [line.trimEnd(), ...parts].join(";"));
}

export function dtstartLine(local: Temporal.PlainDateTime, zone: string): string {
  const stamp = local.toString({ smallestUnit: "second" }).replace(/[-:]/g, "");
  return zone === "UTC" ? `DTSTART:${stamp}Z` : `DTSTART;TZID=${zone}:${stamp}`;
}

/** Only a rule that names its hours gets one: any other would take its time of day from a start that nobody chose. */
export function withDtstart(rrule: string, companyZone: string, nowMs: number): string {
  const text = rrule.trim();
  if (HAS_DTSTART.test(text) || !/BYHOUR=/i.test(text)) return text;
  const rule = !RRULE_LINE.test(text) && /FREQ=/i.test(text) ? `RRULE:${text}` : text;
  const zone = officialZone(companyZone);
  const yesterday = localTimeIn(nowMs - DAY_MS, zone)?.toPlainDate();
  if (!yesterday) return text;
  const startingAt = (hour: number): string => `${dtstartLine(yesterday.toPlainDateTime({ hour }), zone)}\n${rule}`;
  // Some zones skip midnight when their clocks change.
  return parseRRule(startingAt(0)) ? startingAt(0) : startingAt(12);
}

/** An edit that brings only a rule keeps the start that the series has. */
export function keepDtstart(rrule: string, old: string): string {
  const [start] = DTSTART_LINE.exec(old) ?? [];
  if (start === undefined || HAS_DTSTART.test(rrule)) return rrule;
  const rule = rrule.trim();
  return `${start}\n${/^RRULE:/i.test(rule) ? rule : `RRULE:${rule}`}`;
}
