/*
 * Checks how a spec and a query context become a report's blocks, a summary and single metric
 * figures. One spec and one list of orders are shared, with amounts and days chosen so that a
 * wrong window or average would change a number. Reports and summaries are computed from these
 * two, while the metric cases bring their own context members. Variants are spread into new
 * objects, so the tests don't depend on their order.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { QueryContext } from "../../src/blocks/index.ts";
import { computeReport, summarizeReport, validateReportSpec, type ReportSpec } from "../../src/reports/index.ts";
import { computeMetric, metricSpark } from "../../src/reports/metrics/compute-metric.ts";
import { reportWindows } from "../../src/reports/report-windows.ts";
import { card, context, daysAgo, NOW, order } from "../blocks/contexts.ts";

const spec: ReportSpec = {
  id: "r",
  title: "销售",
  position: "site",
  duties: [],
  compute_roles: [],
  headline: "sales",
  blocks: [
    { id: "kpis", kind: "kpis", metrics: ["sales"] },
    { id: "trend", kind: "trend", metric: "order_value" },
    { id: "channels", kind: "bars", dataset: "order_channels" },
  ],
  origin: "default",
  refresh: "daily",
  default_range: "30d",
};

/**
 * The 9,999 is today's and must stay out, as ranges end with yesterday. Yesterday has 100 and 200,
 * the order of eight days ago falls in the range before a 7-day one, and the one dated "never" has
 * to drop out without an error.
 */
const orders = [order(0, 9_999), order(1, 100), order(1, 200), order(8, 200), { ...order(1, 5), created_at: "never" }];

test("a report compares whole days with the range before, and says so in a sentence", () => {
  // The 30 days up to 30 March begin on 1 March. The 30 before them are the 29 days of a leap
  // February and 31 January.
  const leap = computeReport(spec, context({ now: "2024-03-31T12:00:00Z", tz_offset_minutes: 0 }));
  assert.deepEqual(leap.period, {
    from: "2024-03-01",
    to: "2024-03-30",
    compare_from: "2024-01-31",
    compare_to: "2024-02-29",
  });

  const { blocks, conclusion, computed_at } = computeReport(spec, context({ orders }), "7d", { at: "then" });
  const [kpis, trend] = blocks;
  assert.ok(kpis?.kind === "kpis" && kpis.status === "ok" && trend?.kind === "trend" && trend.status === "ok");
  assert.partialDeepStrictEqual(kpis.payload.tiles[0], { value: 300, previous: 200, delta: 50, text: "$300" });
  // A day without orders has no average, so its point is null and not 0. Yesterday's is (100 +
  // 200) / 2 = 150, and the same place in the range before is 7 March with its 200.
  assert.deepEqual(
    [trend.payload.x[6], trend.payload.values.slice(5), trend.payload.previous[6]],
    ["2026-03-14", [null, 150], 200],
  );
  assert.deepEqual([conclusion, computed_at], ["近 7 天销售额 $300，比前 7 天涨了 50%。", "then"]);
});

test("a source that isn't connected gives no figure, whatever the context holds", () => {
  const unconnected = context({ orders, sources: [] });
  const { blocks, conclusion } = computeReport(spec, unconnected);
  const needs = [{ source: "shop", label: "店铺后台" }];
  // The blocks keep their spec's members and get no payload, though the context does hold orders.
  assert.deepEqual(
    blocks,
    spec.blocks.map((block) => ({ ...block, status: "not_connected", needs })),
  );
  assert.equal(conclusion, undefined);
  const { headline, spark } = summarizeReport(spec, unconnected);
  assert.deepEqual([headline.status, headline.value, spark], ["not_connected", undefined, undefined]);
  assert.equal(metricSpark("sales", unconnected), undefined);
});

test("a summary speaks of 30 days only where the headline is a sum over days", () => {
  const { headline_label, headline, spark } = summarizeReport(spec, context({ orders }));
  // 100 + 200 + 200 = 500, over the default range of 30 days. The spark stands beside the
  // headline, not in it.
  assert.deepEqual([headline_label, headline.value, "spark" in headline], ["近 30 天销售额", 500, false]);
  assert.deepEqual([spark?.length, spark?.slice(-2)], [30, [0, 300]]);
  const labelOf = (members: Partial<ReportSpec>) => summarizeReport({ ...spec, ...members }, context()).headline_label;
  assert.deepEqual(
    [labelOf({ headline: "designs_open" }), labelOf({ headline: "kol_orders" }), labelOf({ headline_label: "自己的" })],
    ["还没交的设计", "红人累计带来的订单", "自己的"],
  );
});

test("metrics, each with the case that would make it wrong", () => {
  const refund = (money: Record<string, string | number>) =>
    card(2, { kind: "staged_change", state: "applied", payload: { kind: "refund", money } });
  const decision = (by: string) => ({ action: "approve", by, at: daysAgo(2), via: "workstation" }) as const;
  // The first card waited 0.25 days, or 6 hours. The mandate decided the second at once, and
  // averaging that in would give 3, so decision_wait leaves it out. For auto_rate it is one of
  // two, 50%.
  const decided = [card(2.25, { decision: decision("ann") }), card(2, { decision: decision("mandate") })];
  const post = { channel: "x", excerpt: "", published_at: daysAgo(2) };
  // Open when the previous range ended, 30 days back, but delivered before this one did: hence 1,
  // then 0.
  const request = { duty: "dtc", title: "", status: "delivered", created_at: daysAgo(40), delivered_at: daysAgo(10) };
  const creator = { display_name: "Ada", channel: "x", orders: 1, revenue: 9 };
  const neverPulled = { total: 1, pulled_ever: false, failed: 0, failures: [] };
  const term = { key: "", clicks: 0, ctr: 0 };
  // Weighted by impressions the position is (9 × 1 + 1 × 11) / 10 = 2. A plain mean would be 6.
  const queries = [
    { ...term, impressions: 9, position: 1 },
    { ...term, impressions: 1, position: 11 },
  ];
  // A reading that is missing must come out as undefined, and a real count of nothing as 0: the
  // two mentions cases differ only in pulled_ever. The refund rate is money over money, 10 / 200 =
  // 5%, and a refund in another currency isn't added to the sum.
  const cases: [string, Partial<QueryContext>, value: number | undefined, previous: number | undefined][] = [
    ["refund_rate", { orders: [order(1, 150), order(2, 50, { refunded_amount: 10 })] }, 5, undefined],
    ["refunds_paid", { approvals: [refund({ amount: 5 }), refund({ amount: 900, currency: "JPY" })] }, 5, 0],
    ["replies_drafted", { approvals: [card(1), card(1, { links: { children: [], superseded_by: "c" } })] }, 1, 0],
    ["decision_wait", { approvals: decided }, 6, undefined],
    ["auto_rate", { approvals: decided }, 50, undefined],
    ["ad_spend", { ads: { campaigns: [] } }, undefined, undefined],
    ["social_impressions", { social: { performance: [{ ...post, views: 7 }] } }, 7, undefined],
    ["new_followers", { social: { performance: [post] } }, undefined, undefined],
    ["designs_open", { design: { requests: [request] } }, 0, 1],
    ["kol_clicks", { kol: { funnel: [], attribution: [creator] } }, undefined, undefined],
    ["mentions", { pr: { mentions: [], posts: [], monitor: neverPulled } }, undefined, undefined],
    ["mentions", { pr: { mentions: [], posts: [], monitor: { ...neverPulled, pulled_ever: true } } }, 0, 0],
    ["search_clicks", { search: { gsc: { queries: [], pages: [], note: "没读到" } } }, undefined, undefined],
    ["search_position", { search: { gsc: { queries, pages: [] } } }, 2, undefined],
  ];
  for (const [key, members, ...figures] of cases) {
    const { value, previous } = computeMetric(key, context(members), reportWindows("30d", NOW, 480));
    assert.deepEqual([value, previous], figures, key);
  }
});

test("a spec that names what no table has is found out, and still renders", () => {
  // Ordinary objects inherit constructor and toString, so a bare property lookup would take both
  // for known names.
  const stale: ReportSpec = {
    ...spec,
    headline: "constructor",
    blocks: [
      { id: "a", kind: "kpis", metrics: ["sales", "gone"] },
      { id: "b", kind: "trend", metric: "lost" },
      { id: "c", kind: "table", dataset: "toString" },
    ],
  };
  assert.deepEqual(validateReportSpec(stale), [
    "头条数不在指标表里：constructor",
    "没有这个指标：gone",
    "没有这个指标：lost",
    "没有这个数据集：toString",
  ]);
  // One known metric is enough for the first block to stay ok beside the unknown one.
  assert.deepEqual(
    computeReport(stale, context()).blocks.map(({ status }) => status),
    ["ok", "empty", "empty"],
  );
});
