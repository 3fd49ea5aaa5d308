/*
 * Writes the closing sentence of a report from its computed blocks: the headline's tile gives the
 * figure and its change, and a trend of the same metric, if shown, adds the best day.
 */
import type { ComputedReportBlock } from "./compute-report.ts";
import type { MetricResult } from "./metrics/compute-metric.ts";
import type { Trend } from "./metrics/metric-blocks.ts";
import { METRIC_BY_KEY } from "./metrics/metric-table.ts";
import type { ReportSpec } from "./report-spec.ts";
import { formatReportValue } from "./report-values.ts";
import type { ReportWindows } from "./report-windows.ts";

/** One sentence on the headline. It only repeats what the blocks show, so it can tell nothing that they withhold. */
export function conclusionOf(
  { headline }: ReportSpec,
  blocks: readonly ComputedReportBlock[],
  { days }: ReportWindows,
): string | undefined {
  const shown = blocks.filter((block) => block.status === "ok");
  const tiles = shown.flatMap((block) => (block.kind === "kpis" ? block.payload.tiles : []));
  const tile = tiles.find(({ key }) => key === headline);
  const metric = METRIC_BY_KEY.get(headline);
  // No sentence without a tile text, nor for a stock metric or one without `valueIn`, since the
  // wording speaks of a total over days.
  if (tile?.text === undefined || metric?.valueIn === undefined || metric.stock) return undefined;
  const trend = shown.find((block) => block.kind === "trend" && block.metric === headline);
  const peak = trend?.kind === "trend" ? peakOf(trend.payload) : "";
  return `近 ${days} 天${tile.label} ${tile.text}${changeOf(tile, days)}${peak}。`;
}

/**
 * A delta of -3 in "pt" reads "降了 3 个点"; the sign goes into the verb.
 */
function changeOf({ delta, delta_unit }: MetricResult, days: number): string {
  if (delta === undefined) return "";
  if (delta === 0) return `，和前 ${days} 天持平`;
  const size = delta_unit === "pt" ? `${Math.abs(delta)} 个点` : `${Math.abs(delta)}%`;
  return `，比前 ${days} 天${delta > 0 ? "涨" : "降"}了 ${size}`;
}

function peakOf({ x, values, format, currency }: Trend): string {
  // Gaps count as 0 and a peak of 0 or less is dropped, so `indexOf` finds a real day, the
  // earliest on a tie.
  const peak = Math.max(...values.map((value) => value ?? 0));
  if (peak <= 0) return "";
  return `；最高的一天是 ${x[values.indexOf(peak)]}（${formatReportValue(peak, format, currency)}）`;
}
