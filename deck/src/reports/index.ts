export { BATTLE_EVENT_TYPES, battleReport, type BattleTally } from "./battle-report.ts";
export type { BarList, BlockResult, DatasetPayload, Funnel, ReportTable, Split } from "./block-result.ts";
export { DEFAULT_REPORTS } from "./catalogue/default-reports.ts";
export { type RecipeRead, type ReportRecipe, specFromRecipe } from "./catalogue/recipe.ts";
export { matchRecipe } from "./catalogue/recipes.ts";
export {
  type ComputedReport,
  type ComputedReportBlock,
  computeReport,
  type ReportSummary,
  summarizeReport,
} from "./compute-report.ts";
export type { MetricResult } from "./metrics/compute-metric.ts";
export type { Kpis, Trend } from "./metrics/metric-blocks.ts";
export { METRIC_BY_KEY } from "./metrics/metric-table.ts";
export { type ReportNeeds, reportNeeds, summaryNeeds } from "./report-needs.ts";
export type { ReportBlock, ReportRefresh, ReportSpec } from "./report-spec.ts";
export { formatReportValue, type ValueFormat } from "./report-values.ts";
export { RANGE_DAYS, type ReportRange } from "./report-windows.ts";
export { validateReportSpec } from "./validate-report-spec.ts";
