import { round } from "../blocks/figures.ts";

/** "position" is a place in a list of search results. */
export type ValueFormat = "count" | "currency" | "percent" | "hours" | "position" | "decimal";

export interface Delta {
  delta: number;
  /** "pt": a difference of points. "pct": a relative change in per cent. */
  delta_unit: "pt" | "pct";
}

const CURRENCY_SIGNS = new Map([
  ["USD", "$"],
  ["EUR", "€"],
  ["GBP", "£"],
]);

export function deltaOf(value: number, previous: number | undefined, format: ValueFormat): Delta | undefined {
  if (previous === undefined) return undefined;
  if (format === "percent") return { delta: round(value - previous, 2), delta_unit: "pt" };
  if (format === "position") return { delta: round(value - previous, 1), delta_unit: "pt" };
  if (previous === 0) return undefined;
  return { delta: round(((value - previous) / previous) * 100, 1), delta_unit: "pct" };
}

export function formatReportValue(value: number, format: ValueFormat, currency = "USD"): string {
  switch (format) {
    case "currency":
      return withCurrency(compact(value), currency);
    case "percent":
      return `${round(value, 2)}%`;
    case "hours":
      return `${round(value, 1)} 小时`;
    case "position":
      return String(round(value, 1));
    case "decimal":
      return String(round(value, 2));
    case "count":
      return compact(value);
  }
}

/** "$12", or "12 CNY" where the currency has no sign that everybody reads alike. */
export function withCurrency(amount: string, currency: string): string {
  const sign = CURRENCY_SIGNS.get(currency);
  return sign === undefined ? `${amount} ${currency}` : sign + amount;
}

/** Rounded to a whole number, with commas between the thousands. */
export function wholeNumber(value: number): string {
  return round(value, 0).toLocaleString("en-US");
}

function compact(value: number): string {
  if (Math.abs(value) >= 1_000_000) return `${round(value / 1_000_000, 1)}m`;
  if (Math.abs(value) >= 10_000) return `${round(value / 1_000, 1)}k`;
  return wholeNumber(value);
}

/** For JSON, where a figure that isn't known has to keep its place. */
export function roundedOrNull(value: number | undefined): number | null {
  return value === undefined ? null : round(value, 2);
}

export function sumOf<Item>(items: readonly Item[], amountOf: (item: Item) => number | undefined): number {
  let sum = 0;
  for (const item of items) sum += amountOf(item) ?? 0;
  return sum;
}

/** Nothing where there are records and none of them reports the amount. */
export function sumOfReported<Item>(
  items: readonly Item[],
  amountOf: (item: Item) => number | undefined,
): number | undefined {
  return items.length > 0 && items.every((item) => amountOf(item) === undefined) ? undefined : sumOf(items, amountOf);
}

/** Nothing where there is nothing to divide by: a day without orders has no order value, rather than one of 0. */
export function ratioOf(part: number, whole: number): number | undefined {
  return whole === 0 ? undefined : part / whole;
}

export function percentOf(part: number, whole: number): number | undefined {
  return ratioOf(part * 100, whole);
}
