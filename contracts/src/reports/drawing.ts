import type { ReportChart } from "./chart.ts";

export const W = 720;
export const PAD = 24;
export const FONT = "PingFang SC, Microsoft YaHei, Noto Sans CJK SC, WenQuanYi Micro Hei, sans-serif";

const LIGHT = {
  surface: "#ffffff",
  tile: "#f4f5f7",
  grid: "#dfe2e7",
  ink: "#1b1f27",
  ink2: "#5d6573",
  accent: "#2f6bdf",
  negative: "#c93f36",
};

type ColorToken = keyof typeof LIGHT;
type Colors = Record<ColorToken, string>;

const DARK: Colors = {
  surface: "#171a21",
  tile: "#232833",
  grid: "#394050",
  ink: "#eef1f6",
  ink2: "#a3abba",
  accent: "#6c9bf5",
  negative: "#f0766d",
};

export type ChartTheme = "light" | "dark";

export interface Drawing {
  colors: Colors;
  /** The SVG elements so far, from back to front. */
  fragments: string[];
}

export interface TextStyle {
  size: number;
  color: ColorToken;
  weight?: number;
  anchor?: "start" | "middle" | "end";
  /** The width to which the text is cut. */
  room?: number;
}

/** XML can't hold these, not even as character references. */
const NOT_XML = /[\p{Cc}\p{Cs}\uFFFE\uFFFF]/gu;
const ENTITIES: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;", "'": "&apos;" };

export function startDrawing(theme: unknown): Drawing {
  return { colors: theme === "dark" ? DARK : LIGHT, fragments: [] };
}

export function esc(text: string): string {
  return text.replace(NOT_XML, " ").replace(/[&<>"']/g, (character) => ENTITIES[character] ?? character);
}

/** No font is at hand to measure with, so a character counts as a full or a narrow one. */
export function widthOf(text: string, size: number): number {
  let width = 0;
  for (const character of text) width += size * (character < "\u2000" && !"MWmw@%".includes(character) ? 0.6 : 1);
  return width;
}

/** Cuts a text to a width. */
export function fit(text: string, width: number, size: number): string {
  let used = 0;
  let kept = "";
  for (const character of text) {
    used += widthOf(character, size);
    if (used > width) return `${kept}…`;
    if (used + size <= width) kept += character;
  }
  return text;
}

export function attributesText(attributes: Record<string, string | number | undefined>): string {
  return Object.entries(attributes)
    .flatMap(([name, value]) =>
      value === undefined ? [] : `${name}="${typeof value === "number" ? Number(value.toFixed(1)) : esc(value)}"`,
    )
    .join(" ");
}

export function drawShape(ctx: Drawing, tag: string, attributes: Record<string, string | number>): void {
  ctx.fragments.push(`<${tag} ${attributesText(attributes)}/>`);
}

/** `y` is the baseline. */
export function drawText(ctx: Drawing, x: number, y: number, text: string, style: TextStyle): void {
  const { size, color, weight, anchor, room = W - 2 * PAD } = style;
  const attributes = { x, y, "font-size": size, "font-weight": weight, "text-anchor": anchor, fill: ctx.colors[color] };
  ctx.fragments.push(`<text ${attributesText(attributes)}>${esc(fit(text, room, size))}</text>`);
}

/** Draws the title block, and returns the y at which the body begins. */
export function header(ctx: Drawing, chart: Pick<ReportChart, "title" | "unit">, extra?: string): number {
  drawText(ctx, PAD, PAD + 18, chart.title, { size: 18, weight: 600, color: "ink" });
  const subtitle = [chart.unit && `单位：${chart.unit}`, extra].filter(Boolean).join(" · ");
  if (subtitle === "") return PAD + 36;
  drawText(ctx, PAD, PAD + 42, subtitle, { size: 13, color: "ink2" });
  return PAD + 60;
}
