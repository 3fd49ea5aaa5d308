/*
 * Builds a position's weekly report as Markdown from content whose fields are checked as they are
 * read. Each present module yields a heading and blocks, which are either text or charts. Charts
 * are filed in a map under unique ids while a placeholder line takes their place in the text, and
 * the caller gets both. The plain variant runs the same build and then swaps each placeholder line
 * for a table, so the two forms can't drift apart.
 */
import { isFiniteNumber, recordOf, recordsOf, textsOf } from "../text/lenient.ts";
import { changeText, chartFallbackMarkdown, chartOf, figureText, inline, type ReportChart } from "./chart.ts";
import {
  type PositionWeeklyReport,
  type UsagePurposeBucket,
  type WeeklyModule,
  weeklyModulesPresent,
} from "./weekly-report.ts";

/** Matches a trimmed line that stands for a chart. Its group is the chart's id. */
export const CHART_PLACEHOLDER = /^\[\[图表:([^\]]+)\]\]$/;

/**
 * Without an array here nothing is filtered. An empty array leaves only the report's title. The
 * order given has no effect on the order of the sections.
 */
export interface WeeklyMarkdownOptions {
  /** Only these modules. */
  modules?: readonly WeeklyModule[];
}

/** A paragraph of Markdown, or a chart. */
type Block = string | ReportChart;
type Section = Record<string, unknown>;

/**
 * A block may be an empty string, which is dropped when the paragraphs are joined. Its heading
 * still stands.
 */
const SECTIONS: Record<WeeklyModule, { heading: string; blocks: (content: unknown) => Block[] }> = {
  summary: { heading: "本周小结", blocks: (lines) => [bullets(textsOf(lines).map(inline))] },
  funnel: { heading: "工作漏斗", blocks: (funnel) => [funnelChart(recordOf(funnel))] },
  credits: { heading: "花销", blocks: (credits) => creditBlocks(recordOf(credits)) },
  anomalies: { heading: "异常", blocks: (anomalies) => [bullets(itemsOf(anomalies).map(anomalyLine))] },
  business: { heading: "业务数据", blocks: (business) => recordsOf(recordOf(business).charts).map(chartOf) },
  rapport: { heading: "人机默契", blocks: (rapport) => rapportBlocks(recordOf(rapport)) },
  advisor: { heading: "建议", blocks: (advisor) => [bullets(itemsOf(advisor).map(adviceLine))] },
};

/**
 * The order here is the order of the bars. A purpose that isn't listed is not drawn.
 */
const PURPOSE_NAMES: Record<UsagePurposeBucket, string> = {
  patrol: "巡检",
  data: "查数据",
  chat: "对话",
  draft: "写稿",
  retry: "失败重试",
  other: "其他",
};

const ADVICE_NAMES = new Map<unknown, string>([
  ["keep", "建议保留"],
  ["rollback", "建议回滚"],
  ["wait", "继续观察"],
]);

/** The report with a placeholder line for each chart, and the charts for which they stand. */
export function positionWeeklyReportMarkdown(
  report: PositionWeeklyReport,
  options: WeeklyMarkdownOptions = {},
): { markdown: string; charts: ReportChart[] } {
  const content = recordOf(report);
  const { modules: wanted } = recordOf(options);
  // Taken before the filter, so the sentence about an empty week depends on the report and not on
  // the chosen modules.
  const present = weeklyModulesPresent(report);
  const blocks = present
    .filter((name) => !Array.isArray(wanted) || wanted.includes(name))
    .flatMap((name) => [`## ${SECTIONS[name].heading}`, ...SECTIONS[name].blocks(content[name])]);
  // Filled by `placeholderFor` while the blocks are mapped, so it may be read only after that.
  const charts = new Map<string, ReportChart>();
  const paragraphs = [
    `# ${inline(content.position_name)} 周报（${inline(recordOf(content.week).label)}）`,
    present.length === 0 ? "这一周没有可以汇报的内容。" : "",
    ...blocks.map((block) => (typeof block === "string" ? block : placeholderFor(block, charts))),
  ];
  return { markdown: paragraphs.filter((paragraph) => paragraph !== "").join("\n\n"), charts: [...charts.values()] };
}

/** The report for where no image can stand: each chart is a table. */
export function positionWeeklyReportPlainMarkdown(
  report: PositionWeeklyReport,
  options: WeeklyMarkdownOptions = {},
): string {
  const { markdown, charts } = positionWeeklyReportMarkdown(report, options);
  // The ids are the filed ones, which are unique. A line that is no placeholder looks up
  // undefined, finds no chart and stays as it is.
  const byId = new Map<unknown, ReportChart>(charts.map((chart) => [chart.id, chart]));
  return markdown
    .split("\n")
    .map((line) => {
      const chart = byId.get(CHART_PLACEHOLDER.exec(line.trim())?.[1]);
      return chart ? chartFallbackMarkdown(chart) : line;
    })
    .join("\n");
}

/** Files the chart under an id that a placeholder can hold and that no earlier chart has. */
function placeholderFor(chart: ReportChart, charts: Map<string, ReportChart>): string {
  // A "]" would end the placeholder early, and a line break would split it: "a]b c" becomes
  // "a_b_c".
  let id = chart.id.replace(/[\]\s]/g, "_") || "chart";
  // If the funnel and credits charts are filed, a business chart with the id "credits" becomes
  // "credits-3". The id grows with each pass, so the loop ends.
  while (charts.has(id)) id = `${id}-${charts.size + 1}`;
  // Files a copy, so the chart's id matches its placeholder and the chart passed in stays
  // unchanged.
  charts.set(id, { ...chart, id });
  return `[[图表:${id}]]`;
}

function funnelChart({ stages }: Section): ReportChart {
  const points = recordsOf(stages).map(({ label, count }) => ({ label, value: count }));
  return chartOf({ id: "funnel", kind: "bar", title: "各环节的数量", points });
}

function creditBlocks({ total, previous_total, by_purpose, currency }: Section): Block[] {
  const unit = inline(currency) || "积分";
  const spent = recordOf(by_purpose);
  // A purpose without a number is undefined here and `chartOf` leaves it out, whereas a spent 0
  // keeps its bar.
  const points = Object.entries(PURPOSE_NAMES).map(([purpose, label]) => ({ label, value: spent[purpose] }));
  const chart = chartOf({ id: "credits", kind: "bar", title: "花在哪", unit, points });
  // Compared only if both totals are numbers, since an unreadable total is shown as 0 and would
  // give a false change. 120 after 100 reads "，较上期 +20".
  const change =
    isFiniteNumber(total) && isFiniteNumber(previous_total) ? `，${changeText(total, previous_total)}` : "";
  // The empty string leaves out a chart without bars, which would only say that there is no data.
  return [`本周共花 ${amount(total)} ${unit}${change}。`, chart.points.length > 0 ? chart : ""];
}

function rapportBlocks({ approved, edited, rejected, repeat_edits }: Section): Block[] {
  return [
    `原样批准 ${amount(approved)} 张，改后批准 ${amount(edited)} 张，驳回 ${amount(rejected)} 张。`,
    bullets(
      recordsOf(repeat_edits).map(({ phrase, count }) => `「${inline(phrase)}」在 ${amount(count)} 张稿里被删掉`),
    ),
  ];
}

function anomalyLine({ title, detail }: Section): string {
  // With only one of the two texts there is no colon.
  return [inline(title), inline(detail)].filter((text) => text !== "").join("：");
}

function adviceLine({ title, advice, reason }: Section): string {
  // Unknown advice has no entry, and the line then goes without a verdict.
  const verdict = ADVICE_NAMES.get(advice);
  return `${inline(title)}${verdict ? `（${verdict}）` : ""}：${inline(reason)}`;
}

function itemsOf(section: unknown): Section[] {
  return recordsOf(recordOf(section).items);
}

function amount(value: unknown): string {
  return figureText(isFiniteNumber(value) ? value : 0);
}

function bullets(lines: string[]): string {
  // No lines give an empty string, which the report drops as a paragraph.
  return lines.map((line) => `- ${line}`).join("\n");
}
