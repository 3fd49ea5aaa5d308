/*
 * Runs a report spec against the query context, either in full or as a list card. `computeReport`
 * fixes the windows once and hands them to each block and then to the conclusion, so that all of
 * them speak of the same period. `summarizeReport` computes the headline metric alone. A block
 * that can't be shown carries a status in place of a payload.
 */
import { isConnected, type QueryContext } from "../blocks/query-context.ts";
import { localDate } from "../blocks/windows.ts";
import { NO_SUCH_BLOCK, notConnected, type BlockResult, type DatasetPayload } from "./block-result.ts";
import { conclusionOf } from "./conclusion.ts";
import { DATASET_BY_ID } from "./datasets/dataset-table.ts";
import { computeMetric, type MetricResult } from "./metrics/compute-metric.ts";
import { kpisBlock, trendBlock, type Kpis, type Trend } from "./metrics/metric-blocks.ts";
import { METRIC_BY_KEY } from "./metrics/metric-table.ts";
import type { DatasetBlock, KpisBlock, ReportBlock, ReportSpec, TrendBlock } from "./report-spec.ts";
import { reportWindows, type ReportRange, type ReportWindows } from "./report-windows.ts";

type ReportFrame = Pick<ReportSpec, "id" | "title" | "position" | "origin" | "refresh" | "created">;

/**
 * `kind` tells which payload a block has, and `status` whether it has one.
 */
export type ComputedReportBlock =
  | (KpisBlock & BlockResult<Kpis>)
  | (TrendBlock & BlockResult<Trend>)
  | (DatasetBlock & BlockResult<DatasetPayload>);

export interface ComputedReport extends ReportFrame {
  range: ReportRange;
  /** Local dates. Both ends belong to the period. */
  period: { from: string; to: string; compare_from: string; compare_to: string };
  computed_at: string;
  conclusion?: string;
  blocks: ComputedReportBlock[];
}

/** A report's card in a list. */
export interface ReportSummary extends ReportFrame {
  headline_label: string;
  headline: Omit<MetricResult, "spark">;
  spark?: number[];
}

export function computeReport(
  spec: ReportSpec,
  context: QueryContext,
  range: ReportRange = spec.default_range,
  { at = context.now }: { at?: string } = {},
): ComputedReport {
  const windows = reportWindows(range, context.now, context.tz_offset_minutes);
  const { current, previous } = windows;
  const blocks = spec.blocks.map((block) => computeReportBlock(block, context, windows));
  // Must follow the blocks, because the sentence is drawn from their results.
  const conclusion = conclusionOf(spec, blocks, windows);
  // A window's `to` is the first instant after it, hence the `- 1` below: a window that ends at
  // midnight as 8 May begins is shown as ending on 7 May.
  const dayOf = (instant: number) => localDate(instant, context.tz_offset_minutes);
  return {
    ...frameOf(spec),
    range,
    period: {
      from: dayOf(current.from),
      to: dayOf(current.to - 1),
      compare_from: dayOf(previous.from),
      compare_to: dayOf(previous.to - 1),
    },
    computed_at: at,
    ...(conclusion !== undefined && { conclusion }),
    blocks,
  };
}

export function summarizeReport(spec: ReportSpec, context: QueryContext): ReportSummary {
  // Fixed at 30 days whatever the spec's default range, to agree with the label's "近 30 天".
  const windows = reportWindows("30d", context.now, context.tz_offset_minutes);
  const { spark, ...headline } = computeMetric(spec.headline, context, windows);
  const metric = METRIC_BY_KEY.get(spec.headline);
  // A stock metric, or one without `valueIn`, keeps its bare label. The spec's own
  // `headline_label` goes before either.
  const isOverDays = metric?.valueIn !== undefined && !metric.stock;
  return {
    ...frameOf(spec),
    headline_label: spec.headline_label ?? (isOverDays ? `近 30 天${headline.label}` : headline.label),
    headline,
    ...(spark !== undefined && { spark }),
  };
}

function frameOf({ id, title, position, origin, refresh, created }: ReportSpec): ReportFrame {
  return { id, title, position, origin, refresh, ...(created !== undefined && { created }) };
}

function computeReportBlock(block: ReportBlock, context: QueryContext, windows: ReportWindows): ComputedReportBlock {
  if (block.kind === "kpis") return { ...block, ...kpisBlock(block.metrics, context, windows) };
  if (block.kind === "trend") return { ...block, ...trendBlock(block.metric, context, windows) };
  const dataset = DATASET_BY_ID.get(block.dataset);
  // A stored spec may name a dataset that the table lacks; the rest of the report still renders.
  if (dataset === undefined) return { ...block, ...NO_SUCH_BLOCK };
  // Checked before `compute`, so a dataset's function can tell "nothing found" from "not
  // connected".
  if (!isConnected(context, dataset.source)) return { ...block, ...notConnected(dataset.source) };
  return { ...block, ...dataset.compute(context, windows) };
}
