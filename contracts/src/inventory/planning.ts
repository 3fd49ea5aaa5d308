import { listOf, numberOf, recordOf, textOf } from "../text/lenient.ts";

/** The ages in days from which the marketplace charges for stored units, and from which it charges far more. */
export const AGED_INVENTORY_DAYS = { surcharge: 181, surcharge_high: 271 } as const;

const ZERO_STREAK_AS_STOCKOUT = 3;
const RECENT_LEAD_TIMES = 5;

export type AgedInventoryBand = "none" | keyof typeof AGED_INVENTORY_DAYS;

export interface SalesDay {
  /** "YYYY-MM-DD" */
  date: string;
  units: number;
  /** Absent when nobody recorded it. */
  in_stock?: boolean;
}

export interface Velocity {
  avg_daily_units: number;
  /** The population standard deviation. */
  std_daily_units: number;
  days_used: number;
  excluded_dates: string[];
}

/**
 * How fast a product sells on the days it can be bought. A streak of days without sales and without a known stock
 * state counts as a stock-out that nobody recorded; a streak setting of 0 turns that off.
 */
export function inStockVelocity(
  days: readonly SalesDay[],
  options?: { zero_streak_as_stockout?: number },
): Velocity | undefined {
  const ordered = listOf(days).map(readSalesDay).toSorted(byDate);
  const streak = numberOf(recordOf(options).zero_streak_as_stockout) ?? ZERO_STREAK_AS_STOCKOUT;
  const recorded = ordered.filter((day) => day.in_stock === false);
  const unrecorded = streak > 0 ? silentRuns(ordered).filter((run) => run.length >= streak) : [];
  const stockouts = new Set([...recorded, ...unrecorded.flat()].map((day) => day.date));

  const units = ordered.filter((day) => !stockouts.has(day.date)).map((day) => day.units);
  if (units.length === 0) return undefined;
  const average = mean(units);
  return {
    avg_daily_units: average,
    std_daily_units: Math.sqrt(mean(units.map((sold) => (sold - average) ** 2))),
    days_used: units.length,
    excluded_dates: ordered.map((day) => day.date).filter((date) => stockouts.has(date)),
  };
}

/** The stock at which to order again. */
export function reorderPoint(input: { avg_daily_units: number; lead_time_days: number; safety_stock: number }): number {
  const { avg_daily_units, lead_time_days, safety_stock } = recordOf(input);
  const valid = (value: unknown) => quantity(value, "补货点的参数要是非负数");
  return valid(avg_daily_units) * valid(lead_time_days) + valid(safety_stock);
}

/** How many days the stock lasts, with what is on its way; nothing when nothing sells. */
export function daysOfCover(input: {
  fulfillable: number;
  inbound?: number;
  avg_daily_units: number;
}): number | undefined {
  const { fulfillable, inbound, avg_daily_units } = recordOf(input);
  const valid = (value: unknown) => quantity(value, "可售天数的参数要是非负数");
  const stock = valid(fulfillable) + valid(inbound ?? 0);
  const daily = valid(avg_daily_units);
  return daily === 0 ? undefined : stock / daily;
}

export function agedInventoryBand(age_days: number): AgedInventoryBand {
  const age = quantity(age_days, "库龄要是非负数");
  if (age >= AGED_INVENTORY_DAYS.surcharge_high) return "surcharge_high";
  return age >= AGED_INVENTORY_DAYS.surcharge ? "surcharge" : "none";
}

/** The slowest of the recent deliveries (the latest stands last) plus the buffer for the peak season. */
export function planningLeadTime(recent_actual_days: readonly number[], peak_buffer_days = 0): number {
  const valid = (value: unknown) => quantity(value, "Lead Time 要是非负数");
  const actual = listOf(recent_actual_days).map(valid);
  if (actual.length === 0) throw new RangeError("至少要一次实际 Lead Time");
  return Math.max(...actual.slice(-RECENT_LEAD_TIMES)) + valid(peak_buffer_days);
}

function readSalesDay(raw: unknown): SalesDay {
  const { date, units, in_stock } = recordOf(raw);
  return {
    date: textOf(date),
    units: quantity(units, `销量不是非负数：${textOf(date)}`),
    ...(typeof in_stock === "boolean" && { in_stock }),
  };
}

/** The runs of days on which nothing sold and nobody knows whether anything could. */
function silentRuns(days: SalesDay[]): SalesDay[][] {
  const runs: SalesDay[][] = [[]];
  for (const day of days) {
    if (day.in_stock === undefined && day.units === 0) runs.at(-1)?.push(day);
    else runs.push([]);
  }
  return runs;
}

function quantity(value: unknown, refusal: string): number {
  const number = numberOf(value);
  if (number === undefined || number < 0) throw new RangeError(refusal);
  return number;
}

function byDate(a: SalesDay, b: SalesDay): number {
  return Number(a.date > b.date) - Number(a.date < b.date);
}

function mean(values: number[]): number {
  return values.reduce((sum, value) => sum + value, 0) / values.length;
}
