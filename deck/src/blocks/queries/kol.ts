import { kolChannelOfRole } from "@plenvaro/kol-core";
import { moneyText, round } from "../figures.ts";
import { numberColumn, type TablePayload, textColumn } from "../payloads.ts";
import type { QueryContext } from "../query-context.ts";
import type { FunnelBucket, KolRetro } from "../sections/kol.ts";
import { query, type QueryDef } from "./query.ts";

const MAX_RETRO_ROWS = 5;

/** The role of one channel sees that channel's rows; any other role sees all. */
function ofChannel<T extends { channel: string }>(rows: readonly T[] | undefined, { role_id }: QueryContext): T[] {
  const channel = kolChannelOfRole(role_id);
  return (rows ?? []).filter((row) => channel === undefined || row.channel === channel);
}

export function kolFunnelOf({ kol, role_id }: QueryContext): readonly FunnelBucket[] {
  if (!kol) return [];
  const channel = kolChannelOfRole(role_id);
  if (channel === undefined) return kol.funnel_people ?? kol.funnel;
  if (!kol.funnel_by_channel) return kol.funnel;
  return kol.funnel_by_channel[channel] ?? kol.funnel.map((bucket) => ({ ...bucket, count: 0 }));
}

/** Whether a collaboration paid off, in one line. */
export function retroSummary({ spent, revenue, currency, verdict }: KolRetro): string {
  const head = `花了 ${moneyText(spent, currency)} · 带来 ${moneyText(revenue, currency)}`;
  const factor = spent > 0 ? revenue / spent : 0;
  if (verdict === "not_yet") return `${head} · 还没回本（回了 ${Math.round(factor * 100)}%）`;
  if (verdict !== "worth") {
    return `${head} · ${spent > 0 ? "没建追踪链接，带来多少算不出来" : "还没记付款，值不值算不出来"}`;
  }
  // Rounded down, so that it never promises too much; the inner rounding keeps 3.3 / 1.1 from becoming 2.9.
  return spent > 0 ? `${head} · 值（回本 ${Math.floor(round(factor * 10, 9)) / 10} 倍）` : `${head} · 值`;
}

function retroTable(ctx: QueryContext): TablePayload {
  const best = ofChannel(ctx.kol?.retro, ctx).sort((a, b) => b.revenue - a.revenue || b.spent - a.spent);
  return {
    // The block is half as wide as the page, and holds four columns.
    columns: [
      textColumn("name", "红人"),
      numberColumn("revenue", "收入", "money"),
      numberColumn("cpc", "每次点击", "money"),
      numberColumn("roi", "回本", "ratio"),
    ],
    rows: best.slice(0, MAX_RETRO_ROWS).map(({ display_name, spent, clicks = 0, orders = 0, revenue, currency }) => ({
      name: display_name,
      spent,
      clicks,
      orders,
      revenue,
      cpc: spent > 0 && clicks > 0 ? round(spent / clicks, 2) : "",
      roi: spent > 0 && revenue > 0 ? round(revenue / spent, 1) : "",
      currency,
    })),
  };
}

/** Not cut short: the team's summary adds these rows up. */
function attributionTable(ctx: QueryContext): TablePayload {
  return {
    columns: [
      textColumn("name", "红人"),
      numberColumn("clicks", "点击", "count"),
      numberColumn("orders", "订单", "count"),
      numberColumn("revenue", "收入", "money"),
      // A report keeps only what has a column, and the rows may differ in it.
      textColumn("currency", "币种"),
    ],
    rows: ofChannel(ctx.kol?.attribution, ctx)
      .sort((a, b) => b.orders - a.orders)
      .map(({ display_name, clicks, orders, revenue, currency }) => ({
        name: display_name,
        clicks: clicks ?? "",
        orders,
        revenue,
        currency: currency ?? ctx.base_currency,
      })),
  };
}

export const KOL_QUERIES: readonly QueryDef[] = [
  query("kol.funnel", "kol", "table", (ctx) => ({
    columns: [textColumn("label", "阶段"), numberColumn("count", "数量", "count")],
    rows: kolFunnelOf(ctx).map(({ stage, label, count }) => ({ stage, label, count })),
  })),
  query("kol.attribution", "kol", "table", attributionTable),
  query("kol.retro", "kol", "table", retroTable),
];
