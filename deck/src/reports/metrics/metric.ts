import type { DataSourceId } from "../../blocks/data-sources.ts";
import type { QueryContext } from "../../blocks/query-context.ts";
import type { TimeWindow } from "../../blocks/windows.ts";
import type { ValueFormat } from "../report-values.ts";

/** One number of a report. It has either `valueIn` or `latest`. */
export interface Metric {
  label: string;
  source: DataSourceId;
  format: ValueFormat;
  /** Over whole local days. Nothing where the figure isn't known, which is not the same as 0. */
  valueIn?: (context: QueryContext, window: TimeWindow) => number | undefined;
  /** For a source that gives only its own last period or a running total, whatever the report's range. */
  latest?: (context: QueryContext) => Reading;
  /** A level at the end of the window, not a sum over its days. */
  stock?: true;
  /** It tells new customers from old ones, so it needs the orders from before its windows too. */
  lifetime?: true;
  /** Of a "currency" metric. The brand's base currency when absent. */
  currency?: (context: QueryContext) => string;
}

export interface Reading {
  value: number | undefined;
  previous?: number | undefined;
}

/** Metrics of one source, by key. */
export function metricsOf(source: DataSourceId, metrics: Record<string, Omit<Metric, "source">>): [string, Metric][] {
  return Object.entries(metrics).map(([key, metric]) => [key, { ...metric, source }]);
}
