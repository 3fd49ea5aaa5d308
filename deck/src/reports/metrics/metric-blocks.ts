/*
 * Builds the two report blocks that are made of metrics: a set of tiles, and a daily line with the
 * range before it. When there is nothing to draw, the block result says why. Tiles leave the
 * checks of connection and value to computeMetric, while a trend makes them itself for its single
 * metric. Its dates and values both follow `windows.daily`, so the same position means the same
 * day in each.
 */
import { isConnected, type QueryContext } from "../../blocks/query-context.ts";
import { localDate } from "../../blocks/windows.ts";
import { NO_SUCH_BLOCK, notConnected, NOTHING_IN_RANGE, ok, type BlockResult } from "../block-result.ts";
import { reportEvents, type ChartAnnotation } from "../dated-cards.ts";
import type { ValueFormat } from "../report-values.ts";
import type { ReportWindows } from "../report-windows.ts";
import { computeMetric, currencyOf, valuesIn, type MetricResult } from "./compute-metric.ts";
import { METRIC_BY_KEY } from "./metric-table.ts";

export interface Kpis {
  tiles: MetricResult[];
}

export interface Trend {
  metric: string;
  label: string;
  format: ValueFormat;
  currency?: string;
  /** Local dates, oldest first. */
  x: string[];
  /** Null on a day without a value. */
  values: (number | null)[];
  /** The same days of the range before. */
  previous: (number | null)[];
  events: ChartAnnotation[];
}

/** One connected source is enough: the other tiles then say for themselves what they lack. */
export function kpisBlock(keys: readonly string[], context: QueryContext, windows: ReportWindows): BlockResult<Kpis> {
  // Unknown keys are dropped first, as computeMetric would turn them into empty tiles labelled
  // with the raw key.
  const tiles = keys.filter((key) => METRIC_BY_KEY.has(key)).map((key) => computeMetric(key, context, windows));
  if (tiles.length === 0) return NO_SUCH_BLOCK;
  // An "empty" tile counts as connected here, so a block of nothing but empty tiles is still
  // shown.
  if (tiles.some(({ status }) => status !== "not_connected")) return ok({ tiles });
  return notConnected(...tiles.flatMap(({ source }) => source ?? []));
}

export function trendBlock(key: string, context: QueryContext, windows: ReportWindows): BlockResult<Trend> {
  const metric = METRIC_BY_KEY.get(key);
  if (metric === undefined) return NO_SUCH_BLOCK;
  if (!isConnected(context, metric.source)) return notConnected(metric.source);
  const values = valuesIn(metric, context, windows.daily);
  const previous = valuesIn(metric, context, windows.previousDaily);
  // Both 0 and null are falsy, so two ranges of nothing but zeros count as empty, and so does a
  // metric that has only `latest`. One day with a figure in the range before is enough to draw the
  // trend.
  if ([...values, ...previous].every((value) => !value)) return NOTHING_IN_RANGE;
  const currency = currencyOf(metric, context);
  return ok({
    metric: key,
    label: metric.label,
    format: metric.format,
    ...(currency !== undefined && { currency }),
    x: windows.daily.map(({ from }) => localDate(from, context.tz_offset_minutes)),
    values,
    previous,
    events: reportEvents(context, windows.current),
  });
}
