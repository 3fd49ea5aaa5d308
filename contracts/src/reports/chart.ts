import { isFiniteNumber, recordOf, recordsOf, singleSpaced, textOf } from "../text/lenient.ts";

export interface ChartPoint {
  label: string;
  value: number;
  /** The value a period earlier, which a KPI tile compares with. */
  previous?: number;
}

export interface ReportChart {
  /** Without "]", since it stands in a placeholder. */
  id: string;
  kind: "kpi" | "bar" | "trend";
  title: string;
  unit?: string;
  /** The tiles, the bars, or the trend from its earliest point. */
  points: ChartPoint[];
}

export const NO_DATA = "暂无数据";

const NUMBERS = new Intl.NumberFormat("en-US", { maximumFractionDigits: 2, signDisplay: "negative" });
const SMALL_NUMBERS = new Intl.NumberFormat("en-US", { maximumSignificantDigits: 2 });

/** Agents write charts too: an unknown kind is a trend, and a point without a number is left out. */
export function chartOf(written: unknown): ReportChart {
  const { id, kind, title, unit, points } = recordOf(written);
  return {
    id: textOf(id),
    kind: kind === "kpi" || kind === "bar" ? kind : "trend",
    title: textOf(title),
    ...(textOf(unit) !== "" && { unit: textOf(unit) }),
    points: recordsOf(points).flatMap(({ label, value, previous }) =>
      isFiniteNumber(value) ? [{ label: textOf(label), value, ...(isFiniteNumber(previous) && { previous }) }] : [],
    ),
  };
}

/** At most two decimals, except for a rate or a model's cost that would then read as nothing. */
export function figureText(value: number): string {
  const size = Math.abs(value);
  return (size >= 1e-6 && size < 0.01 ? SMALL_NUMBERS : NUMBERS).format(value);
}

export function changeText(value: number, previous: number): string {
  if (value === previous) return "与上期持平";
  return `较上期 ${value > previous ? "+" : ""}${figureText(value - previous)}`;
}

export function titleWithUnit({ title, unit }: ReportChart): string {
  return unit === undefined ? title : `${title}（${unit}）`;
}

/** A text for one line of Markdown, in which it can neither start another nor end a table's cell. */
export function inline(value: unknown): string {
  return singleSpaced(value).replace(/[\\|]/g, "\\$&");
}

/** The chart as a table, for where no image can stand. */
export function chartFallbackMarkdown(written: ReportChart): string {
  const chart = chartOf(written);
  const heading = `**${inline(titleWithUnit(chart))}**`;
  if (chart.points.length === 0) return `${heading}\n\n${NO_DATA}`;
  const rows = chart.points.map(({ label, value, previous }) => {
    const change = previous === undefined ? "" : `（${changeText(value, previous)}）`;
    return `| ${inline(label)} | ${figureText(value)}${change} |`;
  });
  return [heading, "", `| ${chart.kind === "trend" ? "时间" : "项目"} | 数值 |`, "| --- | ---: |", ...rows].join("\n");
}
