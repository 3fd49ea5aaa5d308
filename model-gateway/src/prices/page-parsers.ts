import type { ModelPrice } from "../policy.ts";

/** By model id. */
export type PagePrices = Record<string, ModelPrice>;

export const PARSERS: Record<string, (page: string) => PagePrices> = {
  quorvane: parseQuorvane,
  openai: parseOpenAi,
  kimi: parseKimi,
  zhipu: parseZhipu,
};

/** An HTML table with a column for each model. Of the prices by time of day, the peak one counts. */
export function parseQuorvane(page: string): PagePrices {
  const [table = ""] = elementsIn(page, "table");
  const rows = elementsIn(table, "tr").map((row) => elementsIn(row, "td").map(withoutMarkup));
  const models =
    rows
      .find(([first]) => first?.toUpperCase() === "MODEL")
      ?.slice(1)
      .filter(Boolean) ?? [];
  const columns = models.map((model) => [model, { in: 0, out: 0, cached: 0 }] as [string, ModelPrice]);

  let section: keyof ModelPrice | undefined;
  for (const cells of rows) {
    section = sectionOf(cells.join(" ").toUpperCase()) ?? section;
    const peak = cells.findIndex((cell) => cell.toUpperCase() === "PEAK");
    if (!section || peak < 0) continue;
    for (const [index, [, price]] of columns.entries()) price[section] = num(cells[peak + 1 + index]) ?? price[section];
  }
  return Object.fromEntries(columns.filter(([, price]) => price.in > 0 || price.out > 0));
}

/** Rows serialised inside the page. A model's first row is its standard price; later ones are batch and priority. */
export function parseOpenAi(page: string): PagePrices {
  const text = page.replaceAll("&quot;", '"').replaceAll(/&#x27;|&apos;/g, "'");
  const rows = text.matchAll(/\[\[0,"([a-z\d][a-z\d.-]{2,60})"\]((?:,\[0,(?:-?[\d.]+|"[^"]*"|null)\])+)\]/g);
  const prices = new Map<string, ModelPrice>();
  for (const [, id = "", row = ""] of rows) {
    const cells = Array.from(row.matchAll(/\[0,("[^"]*"|[^\]]*)\]/g), ([, cell]) => num(cell));
    const price = cells.length >= 3 && priceOf(cells[0], cells.at(-1), cells[1]);
    if (price && !prices.has(id)) prices.set(id, price);
  }
  return Object.fromEntries(prices);
}

export function parseKimi(page: string): PagePrices {
  const prices = new Map<string, ModelPrice>();
  for (const [, id = "", row = ""] of page.matchAll(/\[\s*"([a-z\d][a-z\d.-]{2,60})"\s*,\s*"1M tokens"([^[\]]*)\]/gi)) {
    const [cached, input, output] = Array.from(row.matchAll(/"([^"]*)"/g), ([, cell]) => num(cell));
    const price = priceOf(input, output, cached);
    if (price) prices.set(id, price);
  }
  return Object.fromEntries(prices);
}

/** Markdown tables, each with columns of its own. */
export function parseZhipu(page: string): PagePrices {
  const prices = new Map<string, ModelPrice>();
  let columns: number[] = [];
  for (const line of page.split("\n").map((raw) => raw.trim())) {
    if (!line.startsWith("|")) columns = [];
    const cells = line
      .split("|")
      .slice(1, -1)
      .map((cell) => cell.trim());
    if (!line.startsWith("|") || cells.length < 4) continue;

    const titled = ["模型名称", "输入单价", "输出单价", "缓存命中"].map((title) =>
      cells.findIndex((cell) => cell.includes(title)),
    );
    if (!titled.slice(0, 3).includes(-1)) {
      columns = titled;
      continue;
    }
    const [name = "", input, output, cached] = columns.map((column) => cells[column]);
    const model = name.replaceAll("\\", "").trim().toLowerCase();
    const price = priceOf(num(input), num(output), num(cached));
    if (price && /[^-]/.test(model)) prices.set(model, price);
  }
  return Object.fromEntries(prices);
}

function sectionOf(row: string): keyof ModelPrice | undefined {
  if (row.includes("INPUT TOKENS") && row.includes("CACHE HIT")) return "cached";
  if (row.includes("INPUT TOKENS") && row.includes("CACHE MISS")) return "in";
  return row.includes("OUTPUT TOKENS") ? "out" : undefined;
}

function priceOf(input: number | undefined, out: number | undefined, cached = 0): ModelPrice | undefined {
  return input === undefined || out === undefined ? undefined : { in: input, out, cached };
}

/** The figure that a cell starts with, after its currency sign: "$1,250.5 / 1M", "0.8 元". A negative one is no price. */
function num(cell = ""): number | undefined {
  const [, figure] = /^["*\\\s]*(?:US\$|[$¥￥])?\s?(\d[\d,]*(?:\.\d+)?|\.\d+)/.exec(cell) ?? [];
  if (figure !== undefined) return Number(figure.replaceAll(",", ""));
  return /^(?:免费|free)$/i.test(cell) ? 0 : undefined;
}

/** What stands inside each element of this name. Splitting keeps the time linear on a page whose tags never close. */
function elementsIn(html: string, tag: string): string[] {
  const closing = new RegExp(`</${tag}`, "i");
  const [, ...opened] = html.split(new RegExp(String.raw`<${tag}(?:\s[^<>]*)?>`, "i"));
  return opened.map((rest) => rest.split(closing, 1).join(""));
}

/** Footnote marks go with their tags, or they would become part of a model's id. */
function withoutMarkup(cell: string): string {
  const text = cell.replaceAll(/<sup>[^<]*<\/sup>/gi, "").replaceAll(/<[^<>]*>|&nbsp;/g, " ");
  return text.replaceAll(/\s+/g, " ").trim();
}
