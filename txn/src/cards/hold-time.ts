import type { JsonValue } from "@plenvaro/contracts";
import { recordOf } from "./payload.ts";

const ISO_TIME = /^(\d{4}-\d{2}-\d{2})(?:T\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?(?:Z|[+-]\d{2}:?\d{2})?)?$/;

/** The instant of an ISO time. `Date.parse` alone reads "tomorrow 9" as a day in 2001, and February 30 as one in March. */
export function isoTimeMs(value: JsonValue | undefined): number | undefined {
  const [text, day] = (typeof value === "string" && ISO_TIME.exec(value)) || [];
  if (text === undefined || day === undefined) return undefined;
  const time = Date.parse(text);
  return !Number.isNaN(time) && new Date(day).toISOString().startsWith(day) ? time : undefined;
}

/** A time that nobody can read would let the message leave at once. */
export function hasReadableHold(payload: JsonValue): boolean {
  const hold = recordOf(payload)?.hold_until;
  return hold === undefined || hold === null || isoTimeMs(hold) !== undefined;
}
