import type { ScalarPayload } from "./payloads.ts";
import { inWindow, type RangeWindows, type TimeWindow } from "./windows.ts";

/** An amount at an instant, in milliseconds since the epoch. */
export interface Point {
  at: number;
  value: number;
}

export function round(value: number, decimals: number): number {
  const scale = 10 ** decimals;
  // Adding 0 turns -0 into 0.
  return Math.round(value * scale) / scale + 0;
}

export function sum(values: readonly number[]): number {
  return values.reduce((total, value) => total + value, 0);
}

/** With English digit grouping and at most two decimals. */
export function numberText(value: number): string {
  return value.toLocaleString("en-US", { maximumFractionDigits: 2 });
}

export function moneyText(amount: number, currency: string): string {
  return `${numberText(amount)} ${currency}`;
}

export function scalar(value: number, previous: number, spark: number[], currency?: string): ScalarPayload {
  return {
    value,
    previous,
    ...(previous !== 0 && { delta_pct: round(((value - previous) / previous) * 100, 2) }),
    spark,
    ...(currency !== undefined && { currency }),
  };
}

/** Rounded to cents, or equal takings of two weeks could differ by a binary remainder and read as a rise. */
export function sumIn(points: readonly Point[], window: TimeWindow): number {
  let total = 0;
  for (const { at, value } of points) if (inWindow(at, window)) total += value;
  return round(total, 2);
}

function measured(measure: (window: TimeWindow) => number, windows: RangeWindows, currency?: string): ScalarPayload {
  return scalar(measure(windows.current), measure(windows.previous), windows.spark.map(measure), currency);
}

export function scalarFrom(points: readonly Point[], windows: RangeWindows, currency?: string): ScalarPayload {
  return measured((window) => sumIn(points, window), windows, currency);
}

/** One sum divided by another, window by window; 0 where there is nothing to divide by. */
export function quotientFrom(
  dividend: readonly Point[],
  divisor: readonly Point[],
  windows: RangeWindows,
  currency?: string,
): ScalarPayload {
  const quotientIn = (window: TimeWindow) => {
    const total = sumIn(divisor, window);
    return total === 0 ? 0 : round(sumIn(dividend, window) / total, 2);
  };
  return measured(quotientIn, windows, currency);
}

/** In percent. Its `delta_pct` is the relative change of the ratio, not a difference of points. */
export function ratioFrom(hits: readonly Point[], total: readonly Point[], windows: RangeWindows): ScalarPayload {
  const hundredfold = hits.map(({ at, value }) => ({ at, value: value * 100 }));
  return quotientFrom(hundredfold, total, windows);
}

/** A point for each record. Without `valueOf` the records are counted. */
export function pointsOf<T>(
  records: readonly T[],
  timeOf: (record: T) => string,
  valueOf: (record: T) => number = () => 1,
): Point[] {
  return records.map((record) => ({ at: Date.parse(timeOf(record)), value: valueOf(record) }));
}
