/*
 * Writes the findings for the panels of a summary, one reader to a panel. A reader first rules out
 * the cases with nothing to tell, each with its own reason, then builds a sentence and a headline
 * value. Most figures come from the query registry through scalarOf and rowsOf; the social reader
 * adds up the posts in the context itself. The readers share no state and don't depend on each
 * other's order.
 */
import { baseRoleId } from "@plenvaro/contracts/team";
import { numberOf } from "@plenvaro/contracts/text";
import { moneyText, numberText, round, sum } from "./figures.ts";
import type { Row, ScalarPayload } from "./payloads.ts";
import { runQuery } from "./queries/registry.ts";
import { impressionsOf } from "./queries/social.ts";
import type { QueryContext } from "./query-context.ts";

export interface SummaryInput {
  /** Carries the shop's, the social and the creators' figures. */
  base: QueryContext;
  /** The roles that the brand's positions hold. A company's copy counts as its base role. */
  held: readonly string[];
  /** Of the position that holds "dtc.seo". */
  content?: QueryContext;
  /** Of the position that holds "dtc.support". */
  support?: QueryContext;
}

export type PanelId = "store_sales" | "content_revenue" | "social_30d" | "kol_attribution" | "support_volume";

export interface PanelFinding {
  panel: PanelId;
  text: string;
  /** The headline figure. */
  value: string;
  /** Where the figure comes from, in words. */
  source: string;
}

/** Why a panel is empty. */
export interface PanelGap {
  panel: PanelId;
  reason: string;
}

/**
 * Test for `gap` or `finding` to tell the two apart. A signal sits beside the finding, so a gap
 * has none; the default `unknown` adds nothing to the type.
 */
export type PanelReading<Signal = unknown> = ({ finding: PanelFinding } & Signal) | { gap: PanelGap };

/**
 * Only missing sales leave the panel empty. Without an order count the sentence just loses that
 * clause.
 */
export function readStore({ base }: SummaryInput): PanelReading<{ signal: { change: number | "none" } }> {
  const panel = "store_sales";
  const sales = scalarOf("sales.total", base);
  if (!sales) return gap(panel, "店铺没连");
  const orders = scalarOf("orders.count", base);
  const value = moneyText(sales.value, sales.currency ?? base.base_currency);
  // Undefined when there is nothing to compare with. The signal then says "none", which keeps that
  // case apart from a change of 0.
  const change = sales.delta_pct;
  const count = orders ? `、${orders.value} 单` : "";
  const comparison = change === undefined ? "（前 7 天没有数，比不了）" : `，比前 7 天 ${changeText(change)}`;
  const source = "网站运营 · 销售额 / 订单数（近 7 天，对比前 7 天）";
  return {
    finding: { panel, text: `销售额 ${value}${count}${comparison}`, value, source },
    signal: { change: change ?? "none" },
  };
}

export function readContent({ held, content }: SummaryInput): PanelReading {
  const panel = "content_revenue";
  if (!content || !held.map(baseRoleId).includes("dtc.seo")) return gap(panel, "没人担「SEO 与 GEO」");
  const rows = rowsOf("seo.page_revenue", content);
  // Undefined means that the query gave no table, an empty list that it ran and found nothing. The
  // two get different reasons.
  if (!rows) return gap(panel, "店铺没连");
  if (rows.length === 0) return gap(panel, "还没出过按页收入周报");
  // Without a starting value, reduce throws on an empty list, so the length check above has to
  // come first. The strict comparison lets the earlier row win a tie: of 50, 80 and 80, the first
  // 80 is named.
  const top = rows.reduce((best, row) => (figure(row, "revenue") > figure(best, "revenue") ? row : best));
  const value = moneyText(totalOf(rows, "revenue"), content.base_currency);
  // When even the best page earned 0, no page is named.
  const text = `自然搜索带来的页面收入 ${value}${figure(top, "revenue") === 0 ? "" : `，最多的是 ${top.page}`}`;
  return { finding: { panel, text, value, source: "SEO 与 GEO · 按页收入（最近一张周报）" } };
}

export function readSocial({ base, held }: SummaryInput): PanelReading {
  const panel = "social_30d";
  if (!base.social || !held.some((role) => role.startsWith("social."))) return gap(panel, "没人担社媒");
  const posts = base.social.performance;
  if (posts.length === 0) return gap(panel, "近 30 天没有发帖数据");
  // A post that reports neither impressions nor views adds 0 here but still counts among the
  // posts.
  const impressions = numberText(sum(posts.map((post) => impressionsOf(post) ?? 0)));
  const followers = sum(posts.map(({ new_followers = 0 }) => new_followers));
  const text = `社媒近 30 天发了 ${posts.length} 条，曝光 ${impressions}、新增关注 ${followers}`;
  const source = "社媒运营 · 近 30 天表现（各渠道面板相加）";
  return { finding: { panel, text, value: `${posts.length} 条`, source } };
}

/**
 * Orders are added up over all currencies, revenue within each. Rows of 100 USD, 50 EUR and 20 USD
 * give sums of 120 and 50, joined by a plus in the order in which the currencies first appear.
 */
export function readKol({ base, held }: SummaryInput): PanelReading {
  const panel = "kol_attribution";
  if (!held.some((role) => role.startsWith("kol."))) return gap(panel, "没人担红人营销");
  const rows = rowsOf("kol.attribution", base);
  if (!rows) return gap(panel, "红人源没连");
  if (rows.length === 0) return gap(panel, "还没有归到红人的订单");
  // There is no exchange rate here, so each currency keeps a sum of its own.
  const value = [...Map.groupBy(rows, ({ currency }) => String(currency))]
    .map(([currency, rowsInIt]) => moneyText(totalOf(rowsInIt, "revenue"), currency))
    .join(" + ");
  const text = `红人链接带来 ${totalOf(rows, "orders")} 单、${value}`;
  return { finding: { panel, text, value, source: "红人营销 · 归因（按追踪链接，累计）" } };
}

export function readSupport({ held, support }: SummaryInput): PanelReading<{ signal: { pending: number } }> {
  const panel = "support_volume";
  if (!support || !held.map(baseRoleId).includes("dtc.support")) return gap(panel, "没人担客服");
  const replies = scalarOf("approvals.pending_replies", support);
  if (!replies) return gap(panel, "审批源没开");
  // One query gives both numbers: its spark adds up to the drafts of the period, its value is what
  // still waits. A spark of 1, 0, 2 makes 3 drafts, whatever is pending.
  const drafted = sum(replies.spark);
  const text = `客服近 7 天起草回信 ${drafted} 封，现在还压着 ${replies.value} 封待回复`;
  return {
    finding: { panel, text, value: `${drafted} 封`, source: "客服 · 待回复（近 7 天的回信草稿）" },
    signal: { pending: replies.value },
  };
}

function gap(panel: PanelId, reason: string): { gap: PanelGap } {
  return { gap: { panel, reason } };
}

/**
 * The range is fixed here, and the sentences above say "7 days" in words, so a change of one needs
 * a change of the other.
 */
function scalarOf(query: string, ctx: QueryContext): ScalarPayload | undefined {
  const result = runQuery(query, ctx, "last_7d");
  return result.status === "ok" && "value" in result.data ? result.data : undefined;
}

function rowsOf(query: string, ctx: QueryContext): Row[] | undefined {
  const result = runQuery(query, ctx, "last_7d");
  return result.status === "ok" && "rows" in result.data ? result.data.rows : undefined;
}

/**
 * A cell that yields no number counts as 0, so one blank can't spoil a total.
 */
function figure(row: Row, key: string): number {
  return numberOf(row[key]) ?? 0;
}

function totalOf(rows: readonly Row[], key: string): number {
  return sum(rows.map((row) => figure(row, key)));
}

function changeText(percent: number): string {
  // Rounded before the sign is chosen, so a tiny rise that rounds to 0 gets no plus.
  const rounded = round(percent, 1);
  return `${rounded > 0 ? "+" : ""}${rounded}%`;
}
