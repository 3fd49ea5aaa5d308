/*
 * Turns a report chart into one complete SVG string of fixed width and a height that follows the
 * content. The input is first normalised, then one body function is picked by kind, or the "no
 * data" body when no point is left. Each body pushes its elements onto the shared `Drawing`, whose
 * order is the painting order, and returns its lowest y. Only then can the height be worked out
 * and the root element and background be written around the collected fragments.
 */
import { recordOf } from "../text/lenient.ts";
import { changeText, chartOf, type ChartPoint, figureText, NO_DATA, type ReportChart, titleWithUnit } from "./chart.ts";
import {
  attributesText,
  type ChartTheme,
  type Drawing,
  drawShape,
  drawText,
  FONT,
  header,
  PAD,
  startDrawing,
  W,
  widthOf,
} from "./drawing.ts";

export interface ChartImage {
  svg: string;
  width: number;
  height: number;
}

/** Each draws the title block and its body, and returns the y of its lowest point. */
const BODIES = { kpi: drawTiles, bar: drawBars, trend: drawTrend };

const INNER = W - 2 * PAD;
/**
 * `perRow` is an upper limit: fewer tiles share the whole width, so a single tile is 672 wide.
 */
const TILE = { most: 12, perRow: 4, height: 92, gap: 12, inset: 14 };
const BAR = { most: 30, row: 30, height: 18, labelRoom: 150 };
/**
 * `levelGap` is the least vertical distance at which two axis figures are both written. Above
 * `mostDots` points the line stands without dots.
 */
const TREND = { height: 180, levelGap: 14, dateLabels: 6, mostDots: 31 };
const FIGURES = { leastRoom: 64, mostRoom: 200, gap: 12 };

export function renderReportChartSvg(written: ReportChart, options: { theme?: ChartTheme } = {}): ChartImage {
  const chart = chartOf(written);
  const ctx = startDrawing(recordOf(options).theme);
  // Must run before the height and the fragments are read, since the body produces both. The
  // bodies may rely on at least one point.
  const bottom = (chart.points.length > 0 ? BODIES[chart.kind] : drawNoData)(ctx, chart);
  // Three bars under a title without a subtitle start at 60 and end at 150, which gives a height
  // of 166.
  const height = Math.ceil(bottom + PAD - 8);
  const root = attributesText({
    xmlns: "http://www.w3.org/2000/svg",
    width: W,
    height,
    viewBox: `0 0 ${W} ${height}`,
    role: "img",
    "aria-label": titleWithUnit(chart),
    "font-family": FONT,
  });
  // SVG paints in document order, so the background has to come before the fragments.
  const background = attributesText({ width: W, height, rx: 12, fill: ctx.colors.surface });
  return { svg: `<svg ${root}><rect ${background}/>${ctx.fragments.join("")}</svg>`, width: W, height };
}

function drawNoData(ctx: Drawing, chart: ReportChart): number {
  const top = header(ctx, chart);
  drawText(ctx, W / 2, top + 36, NO_DATA, { size: 14, color: "ink2", anchor: "middle" });
  return top + 64;
}

/**
 * Needs at least one point: with none, `perRow` would be 0 and the width a division by zero.
 */
function drawTiles(ctx: Drawing, chart: ReportChart): number {
  const tiles = chart.points.slice(0, TILE.most);
  const top = header(ctx, chart, shortenedNote(tiles, chart));
  const perRow = Math.min(TILE.perRow, tiles.length);
  const width = (INNER - (perRow - 1) * TILE.gap) / perRow;
  const room = width - 2 * TILE.inset;
  for (const [index, { label, value, previous }] of tiles.entries()) {
    const x = PAD + (index % perRow) * (width + TILE.gap);
    const y = top + Math.floor(index / perRow) * (TILE.height + TILE.gap);
    const figure = figureText(value);
    drawShape(ctx, "rect", { x, y, width, height: TILE.height, rx: 8, fill: ctx.colors.tile });
    drawText(ctx, x + TILE.inset, y + 24, label, { size: 13, color: "ink2", room });
    // A long figure gets smaller digits: with its end cut off it would read as another.
    const size = Math.max(10, Math.min(26, Math.floor(room / (0.65 * figure.length))));
    // In a row of four the room is 131, so a figure of 12 characters gets size 16. The 0.65 lies
    // above the 0.6 that `widthOf` counts for a digit, so `room` cuts a figure only once the floor
    // of 10 applies.
    drawText(ctx, x + TILE.inset, y + 56, figure, { size, weight: 600, color: "ink", room });
    // A previous value of 0 is still compared. A tile without one keeps its full height, so the
    // rows stay even.
    if (previous === undefined) continue;
    drawText(ctx, x + TILE.inset, y + 78, changeText(value, previous), { size: 12, color: "ink2", room });
  }
  // Five tiles make two rows: 2 * 104 - 12 = 196 below the top, without the gap after the last
  // row.
  return top + Math.ceil(tiles.length / perRow) * (TILE.height + TILE.gap) - TILE.gap;
}

function drawBars(ctx: Drawing, chart: ReportChart): number {
  const bars = chart.points.slice(0, BAR.most);
  const top = header(ctx, chart, shortenedNote(bars, chart));
  // Scaled by the shown bars alone, so a large value past the limit doesn't shrink them.
  const { share } = scaleOf(bars);
  const room = roomForFigures(
    bars.map(({ value }) => value),
    13,
  );
  const xOf = (value: number): number =>
    PAD + BAR.labelRoom + share(value) * (INNER - BAR.labelRoom - room - FIGURES.gap);
  // For values from -10 to 30, zero lies a quarter of the way along. Negative bars end there and
  // positive ones begin there.
  const zero = xOf(0);
  for (const [index, { label, value }] of bars.entries()) {
    const y = top + index * BAR.row + (BAR.row - BAR.height) / 2;
    const end = xOf(value);
    const fill = value < 0 ? ctx.colors.negative : ctx.colors.accent;
    drawText(ctx, PAD, y + 14, label, { size: 13, color: "ink", room: BAR.labelRoom - 10 });
    // A rect can't have a negative width, so it starts at whichever end lies further left.
    drawShape(ctx, "rect", { x: Math.min(zero, end), y, width: Math.abs(end - zero), height: BAR.height, rx: 3, fill });
    drawText(ctx, W - PAD, y + 14, figureText(value), { size: 13, color: "ink2", anchor: "end", room });
  }
  const bottom = top + bars.length * BAR.row;
  // Drawn after the bars so that it stays visible over their ends.
  drawShape(ctx, "line", { x1: zero, y1: top, x2: zero, y2: bottom, stroke: ctx.colors.grid });
  return bottom;
}

function drawTrend(ctx: Drawing, chart: ReportChart): number {
  const { points } = chart;
  const top = header(ctx, chart, `最新 ${figureText(points.at(-1)?.value ?? 0)}`) + 8;
  const { low, high, share } = scaleOf(points);
  // Where the values have both signs, the middle level is zero itself rather than the halfway
  // point.
  const middle = low < 0 && high > 0 ? 0 : (low + high) / 2;
  const room = roomForFigures([low, middle, high], 11);
  const left = PAD + room + FIGURES.gap;
  const width = W - PAD - left;
  // A single point has no span to divide by, so it stands in the centre.
  const xOf = (index: number): number => left + width * (points.length > 1 ? index / (points.length - 1) : 0.5);
  // SVG's y grows downwards, hence the reversed share.
  const yOf = (value: number): number => top + (1 - share(value)) * TREND.height;
  // The set merges equal levels: if every value is 0, one line is drawn instead of three.
  for (const value of new Set([low, middle, high])) {
    drawShape(ctx, "line", { x1: left, y1: yOf(value), x2: W - PAD, y2: yOf(value), stroke: ctx.colors.grid });
    // The zero line may lie so close to an end of the axis that the two figures would overlap.
    if ([low, high].some((end) => end !== value && Math.abs(yOf(end) - yOf(value)) < TREND.levelGap)) continue;
    drawText(ctx, left - 8, yOf(value) + 4, figureText(value), { size: 11, color: "ink2", anchor: "end", room });
  }
  // Rounded here because `attributesText` rounds only numbers, and this list is a string.
  const line = points.map(({ value }, index) => `${xOf(index).toFixed(1)},${yOf(value).toFixed(1)}`).join(" ");
  drawShape(ctx, "polyline", { points: line, fill: "none", stroke: ctx.colors.accent, "stroke-width": 2 });
  // 31 points give a step of 6, and so labels at 0, 6, 12, 18, 24 and 30.
  const labelEvery = Math.ceil(points.length / TREND.dateLabels);
  const bottom = top + TREND.height + 22;
  for (const [index, { label, value }] of points.entries()) {
    const x = xOf(index);
    if (points.length <= TREND.mostDots)
      drawShape(ctx, "circle", { cx: x, cy: yOf(value), r: 3, fill: ctx.colors.accent });
    // Counted from the end, so that the latest point always has its label.
    if ((points.length - 1 - index) % labelEvery !== 0) continue;
    // The last point lies on the right margin, where a centred label of up to 72 could run out of
    // the image. A lone point is in the centre and needs no such shift.
    const anchor = index > 0 && index === points.length - 1 ? "end" : "middle";
    drawText(ctx, x, bottom, label, { size: 11, color: "ink2", anchor, room: 72 });
  }
  return bottom;
}

/** The width of a column of figures. One that lost its first digits to an edge or a bar would read as another. */
function roomForFigures(values: number[], size: number): number {
  const widths = values.map((value) => Math.ceil(widthOf(figureText(value), size)) + 1);
  // The lower bound keeps short figures from changing the layout. Past the upper bound `drawText`
  // cuts the figure instead of letting it squeeze the plot.
  return Math.min(FIGURES.mostRoom, Math.max(FIGURES.leastRoom, ...widths));
}

function shortenedNote(shown: ChartPoint[], { points }: ReportChart): string | undefined {
  return shown.length < points.length ? `共 ${points.length} 项，这里是前 ${shown.length} 项` : undefined;
}

/** The axis always holds zero. `share` is how far along it a value lies, from 0 to 1. */
function scaleOf(points: ChartPoint[]): { low: number; high: number; share: (value: number) => number } {
  // Starting from 0 keeps `low` at or below zero and `high` at or above it. If both stay 0,
  // `halfRange` becomes 1 and every share is 0 instead of NaN.
  const low = points.reduce((least, { value }) => Math.min(least, value), 0);
  const high = points.reduce((most, { value }) => Math.max(most, value), 0);
  // In halves, since the distance between two finite numbers need not be one.
  const halfRange = high / 2 - low / 2 || 1;
  return { low, high, share: (value) => (value / 2 - low / 2) / halfRange };
}
