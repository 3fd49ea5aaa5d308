export { type ChartImage, renderReportChartSvg } from "./chart-svg.ts";
export { chartFallbackMarkdown, type ChartPoint, type ReportChart } from "./chart.ts";
export {
  type DiagnosticCaseBrief,
  diagnosticCaseContextFacts,
  diagnosticCaseInstruction,
  type FactRow,
} from "./diagnostic-case.ts";
export { type ChartTheme, type Drawing, header, startDrawing } from "./drawing.ts";
export {
  CHART_PLACEHOLDER,
  positionWeeklyReportMarkdown,
  positionWeeklyReportPlainMarkdown,
  type WeeklyMarkdownOptions,
} from "./weekly-markdown.ts";
export {
  type PositionWeeklyReport,
  type RepeatedEdit,
  type ReportWeek,
  type UsagePurposeBucket,
  WEEKLY_MODULES,
  type WeeklyModule,
  weeklyModulesPresent,
} from "./weekly-report.ts";
