import { textOf } from "../lenient.ts";

const MONTHS = "january february march april may june july august september october november december".split(" ");
const ISO_DATE = /\b(20\d{2})-(\d{2})-(\d{2})\b/g;
const NAMED_DATE = new RegExp(String.raw`\b(${MONTHS.join("|")})\s+(\d{1,2})(?:st|nd|rd|th)?\b`, "i");

/** The day ("YYYY-MM-DD") on which the sender of an out-of-office reply is back. */
export function returnDateOf(text: string, now: string): string | undefined {
  for (const [written, year, month, day] of textOf(text).matchAll(ISO_DATE)) {
    if (isoDay(Date.UTC(Number(year), Number(month) - 1, Number(day))) === written) return written;
  }
  const [, monthName, day] = NAMED_DATE.exec(textOf(text)) ?? [];
  const today = new Date(textOf(now));
  if (!monthName || Number.isNaN(today.getTime())) return undefined;

  const year = today.getUTCFullYear();
  const dateIn = (someYear: number): number => Date.UTC(someYear, MONTHS.indexOf(monthName.toLowerCase()), Number(day));
  // Yesterday still counts as this year's: the sender may live in another time zone.
  const yesterday = Date.UTC(year, today.getUTCMonth(), today.getUTCDate() - 1);
  return isoDay(dateIn(year) < yesterday ? dateIn(year + 1) : dateIn(year));
}

function isoDay(time: number): string {
  return new Date(time).toISOString().slice(0, 10);
}
