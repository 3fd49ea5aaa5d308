/*
 * Spots shop state that changes all the time, such as stock or today's price, in a card's
 * statement and structured data. `downgradeOf` tests one joined text against the table of patterns
 * and returns what it hit, and `downgradeReason` turns those hits into the sentence shown to
 * people.
 */
import type { JsonObject } from "@plenvaro/contracts";
import { anyOf } from "@plenvaro/contracts/text";
import type { FactLayer } from "../cards/fact-card.ts";

export type StateCategory = "stock" | "price" | "promotion" | "order";

export interface StateHit {
  /** In words for people. */
  what: string;
  category: StateCategory;
}

/** Each needs a figure or a word for "now": "缺货时可以退款" is a lasting rule, and "目前缺货" is not. */
const STATE_WORDS: (StateHit & { words: RegExp })[] = [
  {
    what: "库存",
    category: "stock",
    words: anyOf(
      /(?:库存|现货)(?:量|数)?\s?(?:还|仅|只)?(?:剩余?|有|为|是|:)?\s?\d|[仅只还]剩\s?\d{1,6}\s?[件台套双]/,
      /(?:目前|现在|当前|今天)[^，,。;；]{0,6}(?:缺货|断货|无货|没货|有货|售罄)/,
      /\b(?:currently|right now|today)\b[^.,;]{0,12}\b(?:(?:out of|in) stock|sold out)\b|\b\d{1,6} (?:units? )?(?:left|in stock)\b/,
      /"(?:stock|inventory|inventory_quantity|in_stock)":/,
    ),
  },
  {
    what: "当前价格",
    category: "price",
    words: anyOf(
      /(?:(?<!体|实|兑)现价|到手价|(?:目前|当前|现在|今日|今天)的?(?:售价|价格|特价|只要))[^，,。;；\d]{0,6}\d/,
      /\b(?:current price|currently priced|now only|today's price)\b[^.,;\d]{0,8}\d|"current_price":/,
    ),
  },
  {
    what: "限时活动",
    category: "promotion",
    words: anyOf(
      /(?:今天|今日|本周|本月|正在|目前)[^，,。;；]{0,8}(?:促销|打折|秒杀|特价|\d\s?折)|限时\s?\d(?:\.\d)?\s?折/,
      /\bon sale (?:now|today|this week)\b|\b(?:today|this week(?:end)?) only\b/,
    ),
  },
  {
    what: "订单状态",
    category: "order",
    words: anyOf(
      /订单号?\s?#?[a-z]{0,4}\d{4,20}[^。;；]{0,12}(?:已发货|已签收|已退款|已取消|运输中|派送中|待发货)/,
      /\border #?[a-z]{0,4}\d{4,20}\b[^.;]{0,20}\b(?:shipped|delivered|refunded|cancell?ed|in transit)\b/,
    ),
  },
];

/** The shop state that a card speaks of and that changes all the time. Nothing when it may be kept as it is. */
export function downgradeOf(
  layer: FactLayer,
  statement: string,
  structured?: JsonObject,
  skip: readonly StateCategory[] = [],
): StateHit[] | undefined {
  // Neither layer is ever downgraded: a historical case is already where `downgradeReason` says a
  // card ends up.
  if (layer === "phrasing" || layer === "historical_case") return undefined;
  // NFKC turns full-width forms into plain ones, so "库存：１２" is tested as "库存:12" and matches. The
  // structured part goes in as JSON, which is what the patterns with a quoted key, such as
  // "stock":, look for.
  const text = `${statement} ${structured ? JSON.stringify(structured) : ""}`.normalize("NFKC");
  const hits = STATE_WORDS.filter(({ category, words }) => !skip.includes(category) && words.test(text));
  // Without a hit the result is undefined, never an empty list. The patterns themselves are left
  // out.
  return hits.length === 0 ? undefined : hits.map(({ what, category }) => ({ what, category }));
}

export function downgradeReason(hits: readonly StateHit[]): string {
  // The set names a repeated kind once.
  const what = [...new Set(hits.map((hit) => hit.what))].join("、");
  return `这句话里有${what}——那是店里随时在变的状态，知识库存不住它，降成历史案例并记下当时的时间`;
}
