import { DAY_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import { isTime, localTime, utcTime } from "../local-time.ts";
import type { Period } from "../records/todo.ts";
import { WorkError } from "../work-error.ts";

/** Also how far the calendar looks back for slots that reach into its range. */
export const LONGEST_SLOT_MS = 31 * DAY_MS;

/** The brand's offset from UTC at a time. */
type OffsetAt = (at: string) => number;

/**
 * A bare date becomes its local midnight, under the offset that holds then. Read as UTC, or with today's offset across
 * a clock change, it could fall on the day before.
 */
export function checkedTime(time: string, offsetAt: OffsetAt): string {
  if (!isTime(time)) throw new WorkError("invalid_input", "认不出这个时间");
  if (!/^\d{4}-\d\d-\d\d$/.test(time)) return time;
  const midnightUnder = (offset: number) => Date.parse(time) - offset * MINUTE_MS;
  const nearMidnight = midnightUnder(offsetAt(utcTime(Date.parse(time))));
  const offset = offsetAt(utcTime(nearMidnight));
  return localTime(midnightUnder(offset), offset);
}

export function checkedPeriod(period: Period, offsetAt: OffsetAt): Period {
  const start = checkedTime(period.start, offsetAt);
  const end = checkedTime(period.end, offsetAt);
  if (Date.parse(end) <= Date.parse(start)) throw new WorkError("invalid_input", "结束时间要晚于开始时间");
  return { start, end };
}

export function checkedSlot(period: Period, offsetAt: OffsetAt): Period {
  const slot = checkedPeriod(period, offsetAt);
  if (Date.parse(slot.end) - Date.parse(slot.start) <= LONGEST_SLOT_MS) return slot;
  throw new WorkError("invalid_input", "一条待办最多排 31 天");
}
