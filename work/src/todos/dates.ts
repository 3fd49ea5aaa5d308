import { DAY_MS, isTime, localTime, MINUTE_MS } from "../local-time.ts";
import type { Period } from "../records/todo.ts";
import { WorkError } from "../work-error.ts";

/** Also how far the calendar looks back for slots that reach into its range. */
export const LONGEST_SLOT_MS = 31 * DAY_MS;

/** A bare date becomes its local midnight. Read as UTC, it would fall on the day before in the Americas. */
export function checkedTime(time: string, offset: number): string {
  if (!isTime(time)) throw new WorkError("invalid_input", "认不出这个时间");
  return /^\d{4}-\d\d-\d\d$/.test(time) ? localTime(Date.parse(time) - offset * MINUTE_MS, offset) : time;
}

export function checkedPeriod(period: Period, offset: number): Period {
  const start = checkedTime(period.start, offset);
  const end = checkedTime(period.end, offset);
  if (Date.parse(end) <= Date.parse(start)) throw new WorkError("invalid_input", "结束时间要晚于开始时间");
  return { start, end };
}

export function checkedSlot(period: Period, offset: number): Period {
  const slot = checkedPeriod(period, offset);
  if (Date.parse(slot.end) - Date.parse(slot.start) <= LONGEST_SLOT_MS) return slot;
  throw new WorkError("invalid_input", "一条待办最多排 31 天");
}
