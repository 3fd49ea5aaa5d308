/*
 * Turns readings from analytics and Search Console, along with the SEO findings, into figures and
 * tables. The analytics figures share `ga4Scalar` and differ only in the number they pick from the
 * totals; both Search Console tables share `gscTable`. These readings cover a period of their own,
 * so no query here looks at the range windows.
 */
import { numberOf } from "@plenvaro/contracts/text";
import { round, scalar } from "../figures.ts";
import { numberColumn, type Row, type ScalarPayload, type TablePayload, textColumn } from "../payloads.ts";
import type { QueryContext } from "../query-context.ts";
import type { Ga4Totals, GscReading } from "../sections/search.ts";
import type { SeoEvidence } from "../sections/seo.ts";
import { MAX_ROWS, pathCell, query, type QueryDef } from "./query.ts";

/**
 * Doubles as the name of the field read from the `GscReading`, so the two must match.
 */
type GscList = "queries" | "pages";

/** Analytics is read a week at a time, so its figures are the same for every range. */
export function ga4Scalar({ search }: QueryContext, pick: (totals: Ga4Totals) => number): ScalarPayload {
  // Without a current reading the figure is 0 with an empty spark, rather than an error.
  if (!search?.ga4?.current) return scalar(0, 0, []);
  const value = pick(search.ga4.current);
  const previous = search.ga4.previous ? pick(search.ga4.previous) : 0;
  // The spark has just two points, oldest first: 100 sessions before and 120 now give a value of
  // 120, a previous of 100 and a spark of 100, 120.
  return scalar(value, previous, [previous, value]);
}

function ga4Query(name: string, pick: (totals: Ga4Totals) => number): QueryDef {
  return {
    ...query(name, "ga4", "scalar", (ctx) => ga4Scalar(ctx, pick)),
    // Until a property is picked, `runQuery` answers "not_connected" instead of showing a 0. A
    // reading that is merely missing doesn't block the figure.
    available: ({ search }) => search?.ga4?.needs_pick !== true,
  };
}

export function gscTable({ search }: QueryContext, which: GscList): TablePayload {
  // No reading at all gives a table without columns; a reading with no rows keeps its columns and
  // gets a note.
  if (!search?.gsc) return { columns: [], rows: [] };
  return {
    columns: [
      textColumn("key", which === "queries" ? "查询词" : "落地页"),
      numberColumn("clicks", "点击", "count"),
      numberColumn("impressions", "曝光", "count"),
      numberColumn("ctr", "点击率", "percent"),
      numberColumn("position", "平均排名"),
    ],
    rows: gscRows(search.gsc, which),
  };
}

function gscRows(gsc: GscReading, which: GscList): Row[] {
  // Puts the message in the first column and leaves the others as empty text, so it fits the same
  // columns as real rows.
  const noteRow = (key: string) => [{ key, clicks: "", impressions: "", ctr: "", position: "" }];
  // Comes before the check for an empty list, since before a site is picked an empty list says
  // nothing about the traffic.
  if (gsc.needs_pick) return noteRow("连上了，先选一下是哪个站点");
  if (gsc[which].length === 0) return noteRow(gsc.note ?? "这一周 Search Console 里没有数");
  // The rate arrives as a fraction and leaves as a percentage: 0.0312 becomes 3.12. Pages are
  // shortened to their path, search terms stay whole.
  return gsc[which].slice(0, MAX_ROWS).map(({ key, clicks, impressions, ctr, position }) => ({
    key: which === "pages" ? pathCell(key) : key,
    clicks,
    impressions,
    ctr: round(ctr * 100, 2),
    position,
  }));
}

/**
 * The order here is the order in the text. `ctr` is a fraction and is multiplied by 100, while
 * `wow_pct` is printed as it comes.
 */
const EVIDENCE_PARTS: readonly [keyof SeoEvidence, (value: number) => string][] = [
  ["impressions", (count) => `曝光 ${count}`],
  ["clicks", (count) => `点击 ${count}`],
  ["ctr", (rate) => `点击率 ${round(rate * 100, 2)}%`],
  ["position", (rank) => `排名 ${round(rank, 2)}`],
  ["wow_pct", (change) => `周环比 ${change}%`],
];

export function seoEvidenceText(evidence: SeoEvidence): string {
  return EVIDENCE_PARTS.flatMap(([field, textOf]) => {
    // Leaves out what has no number instead of printing a blank. Impressions of 1200 and a rate of
    // 0.034 alone give "曝光 1200 · 点击率 3.4%".
    const value = numberOf(evidence[field]);
    return value === undefined ? [] : textOf(value);
  }).join(" · ");
}

/** Not cut short: the team's summary adds the rows up. */
function pageRevenueTable({ seo, base_currency }: QueryContext): TablePayload {
  // `toSorted` copies, so the order inside the shared context stays untouched. Unknown clicks and
  // orders become empty cells, not zeros.
  return {
    columns: [
      textColumn("page", "落地页"),
      numberColumn("clicks", "点击", "count"),
      numberColumn("orders", "订单", "count"),
      numberColumn("revenue", "收入", "money"),
    ],
    rows: (seo?.page_revenue ?? [])
      .toSorted((a, b) => b.revenue - a.revenue)
      .map(({ page, clicks, orders, revenue }) => ({
        page: pathCell(page),
        clicks: clicks ?? "",
        orders: orders ?? "",
        revenue,
        currency: base_currency,
      })),
  };
}

/**
 * The conversion rate guards against a week without sessions, where the division would give NaN or
 * infinity; 3 purchases in 120 sessions make 2.5.
 */
export const SEARCH_QUERIES: readonly QueryDef[] = [
  ga4Query("ga4.users", ({ active_users }) => active_users),
  ga4Query("ga4.sessions", ({ sessions }) => sessions),
  ga4Query("ga4.conversion_rate", ({ purchases, sessions }) =>
    sessions > 0 ? round((purchases / sessions) * 100, 2) : 0,
  ),
  query("gsc.queries", "gsc", "table", (ctx) => gscTable(ctx, "queries")),
  query("gsc.pages", "gsc", "table", (ctx) => gscTable(ctx, "pages")),
  query("seo.picks", "gsc", "table", ({ seo }) => ({
    columns: [textColumn("query", "查询词"), textColumn("suggestion", "建议"), textColumn("evidence", "依据")],
    rows: (seo?.picks ?? [])
      .slice(0, MAX_ROWS)
      .map((pick) => ({ query: pick.query, suggestion: pick.suggestion, evidence: seoEvidenceText(pick.evidence) })),
  })),
  // The SEO reports work it out, but the revenue is the shop's, and so is the right to see it.
  { ...query("seo.page_revenue", "shop", "table", pageRevenueTable), rows_from: "gsc" },
];
