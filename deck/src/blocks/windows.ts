export const DAY = 86_400_000;
/** The days of a spark line, and of the range "last_7d". */
export const SPARK_BUCKETS = 7;

export type DeckRange = "yesterday" | "last_7d";

/** Milliseconds since the epoch. Half-open, so that an instant counts in one of two neighbours only. */
export interface TimeWindow {
  from: number;
  to: number;
}

export interface RangeWindows {
  current: TimeWindow;
  /** What `current` is compared with. */
  previous: TimeWindow;
  /** One window a day, oldest first. */
  spark: TimeWindow[];
}

/** An unreadable time (NaN) is in no window. */
export function inWindow(at: number, { from, to }: TimeWindow): boolean {
  return at >= from && at < to;
}

/** The local midnight at or before an instant, for an offset in minutes east of UTC. */
export function startOfDay(at: number, tzOffsetMinutes: number): number {
  const offset = tzOffsetMinutes * 60_000;
  return Math.floor((at + offset) / DAY) * DAY - offset;
}

/** The local calendar date of an instant, as YYYY-MM-DD. */
export function localDate(at: number, tzOffsetMinutes: number): string {
  return new Date(at + tzOffsetMinutes * 60_000).toISOString().slice(0, 10);
}

export function rangeWindows(range: DeckRange, now: string, tzOffsetMinutes: number): RangeWindows {
  const end = Date.parse(now);
  const today = startOfDay(end, tzOffsetMinutes);
  const span = SPARK_BUCKETS * DAY;
  if (range === "yesterday") {
    return {
      current: { from: today - DAY, to: today },
      previous: { from: today - 2 * DAY, to: today - DAY },
      spark: daysOf({ from: today - span, to: today }),
    };
  }
  const current = { from: today + DAY - span, to: end };
  // The running day is compared with the same hours a week ago: a whole day would make every morning look bad.
  return { current, previous: { from: current.from - span, to: end - span }, spark: daysOf(current) };
}

function daysOf({ from, to }: TimeWindow): TimeWindow[] {
  return Array.from({ length: SPARK_BUCKETS }, (_, day) => ({
    from: from + day * DAY,
    to: Math.min(from + (day + 1) * DAY, to),
  }));
}
