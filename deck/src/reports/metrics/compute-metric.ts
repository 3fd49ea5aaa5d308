/*
 * Works out metrics for one context, either as a full result for a tile or as a list of values,
 * one for each window. computeMetric checks the key, then the connection, then the value, and
 * stops at the first that is missing, so the status tells how far it came. A tile's value comes
 * from `latest` or `valueIn`, but lists of values come from `valueIn` alone. The spark takes only
 * the number of days from the report's windows and counts them back from today.
 */
import type { DataSourceId } from "../../blocks/data-sources.ts";
import { round } from "../../blocks/figures.ts";
import { isConnected, type QueryContext } from "../../blocks/query-context.ts";
import type { TimeWindow } from "../../blocks/windows.ts";
import { deltaOf, formatReportValue, roundedOrNull, type Delta, type ValueFormat } from "../report-values.ts";
import { daysBefore, todayOf, type ReportWindows } from "../report-windows.ts";
import { METRIC_BY_KEY } from "./metric-table.ts";
import type { Metric, Reading } from "./metric.ts";

/** Only one that is "ok" has figures. */
export interface MetricResult extends Partial<Delta> {
  key: string;
  label: string;
  /**
   * "empty" stands for an unknown key as well as for a connected source that has no value.
   */
  status: "ok" | "empty" | "not_connected";
  format: ValueFormat;
  source?: DataSourceId;
  value?: number;
  /** `value`, as it is shown. */
  text?: string;
  previous?: number;
  currency?: string;
  /** One number a day, oldest first. */
  spark?: number[];
}

export function computeMetric(key: string, context: QueryContext, windows: ReportWindows): MetricResult {
  const metric = METRIC_BY_KEY.get(key);
  // A pinned report can outlive a metric.
  if (metric === undefined) return { key, label: key, status: "empty", format: "count" };
  const { label, format, source } = metric;
  if (!isConnected(context, source)) return { key, label, status: "not_connected", format, source };
  const { value, previous } = readingOf(metric, context, windows);
  // Compared with undefined and not tested for truth, so that a figure of 0 is still shown.
  if (value === undefined) return { key, label, status: "empty", format, source };

  const currency = currencyOf(metric, context);
  const spark = metricSpark(key, context, windows.days);
  // `value` and `previous` are rounded here, while the text and the delta are worked out from the
  // unrounded numbers. Spreading false adds nothing, so an optional field without a value is
  // absent, not undefined.
  return {
    key,
    label,
    status: "ok",
    format,
    source,
    value: round(value, 2),
    text: formatReportValue(value, format, currency),
    ...(previous !== undefined && { previous: round(previous, 2) }),
    ...deltaOf(value, previous, format),
    ...(currency !== undefined && { currency }),
    ...(spark !== undefined && { spark }),
  };
}

/** The last days up to yesterday, oldest first. A day without a value counts as 0. */
export function metricSpark(key: string, context: QueryContext, days = 14): number[] | undefined {
  const metric = METRIC_BY_KEY.get(key);
  // A metric that has only `latest` can't be split into days, so it gets no spark instead of a row
  // of zeros.
  if (metric?.valueIn === undefined || !isConnected(context, metric.source)) return undefined;
  return valuesIn(metric, context, daysBefore(todayOf(context), days)).map((value) => value ?? 0);
}

/** Null for a window without a value. */
export function valuesIn(metric: Metric, context: QueryContext, windows: readonly TimeWindow[]): (number | null)[] {
  return windows.map((window) => roundedOrNull(metric.valueIn?.(context, window)));
}

/**
 * A metric's own currency goes before the brand's. Other formats get none, even where the metric
 * names one.
 */
export function currencyOf({ format, currency }: Metric, context: QueryContext): string | undefined {
  return format === "currency" ? (currency?.(context) ?? context.base_currency) : undefined;
}

function readingOf({ latest, valueIn }: Metric, context: QueryContext, { current, previous }: ReportWindows): Reading {
  // A `latest` that returns `{ value: undefined }` still counts as an answer: `??` looks at the
  // reading, not at the value inside it, so `valueIn` isn't tried.
  return latest?.(context) ?? { value: valueIn?.(context, current), previous: valueIn?.(context, previous) };
}
