/*
 * Runs datasets by id against small contexts, over the 30 whole days before today at UTC+8, and
 * compares what they hand to a chart. resultOf looks a dataset up and computes it; shown also
 * demands that this succeeded and takes one list out of the payload. Gaps are therefore tested
 * through resultOf and figures through shown. The last tests go past the table, to the query
 * adapters and to the events that annotate a trend.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ApprovalItem, DecisionAction } from "@plenvaro/contracts";
import type { QueryContext } from "../../src/blocks/index.ts";
import { DATASET_BY_ID } from "../../src/reports/datasets/dataset-table.ts";
import { fromQueryFunnel, fromQueryTable } from "../../src/reports/datasets/from-query.ts";
import { reportEvents } from "../../src/reports/dated-cards.ts";
import { reportWindows } from "../../src/reports/report-windows.ts";
import { card, context, daysAgo, NOW, order } from "../blocks/contexts.ts";

const windows = reportWindows("30d", NOW, 480);

function resultOf(id: string, members: Partial<QueryContext>) {
  return DATASET_BY_ID.get(id)?.compute(context(members), windows);
}

function shown(id: string, members: Partial<QueryContext>, list: "rows" | "parts" | "steps") {
  const result = resultOf(id, members);
  // An unknown id makes resultOf return undefined, which fails here too. A gap fails with its note
  // in the message.
  assert.ok(result?.status === "ok", JSON.stringify(result));
  return Reflect.get(result.payload, list) as Record<string, unknown>[];
}

test("each gap has its own sentence", () => {
  // The mention is 40 days old and so out of range, and a post without published_at isn't counted
  // as a reply.
  const pr = { mentions: [{ origin: "a", published_at: daysAgo(40) }], posts: [{ venue: "a", excerpt: "draft" }] };
  // The two order_channels notes differ in whether any order at all carries a source. Today's
  // order with a landing_site is outside the range, yet it is enough to change the sentence.
  const cases: [string, Partial<QueryContext>, string][] = [
    ["order_channels", { orders: [order(1, 5)] }, "店铺后台给的订单没带进店来源，分不出从哪来"],
    ["order_channels", { orders: [order(1, 5), order(0, 5, { landing_site: "/" })] }, "这一段没有带来源的订单"],
    ["new_vs_returning", { orders: [order(1, 5)] }, "这一段的订单没带客户邮箱，分不出新老客"],
    [
      "search_terms",
      { search: { gsc: { needs_pick: true, queries: [], pages: [] } } },
      "Search Console 连上了，先选一下是哪个站点",
    ],
    ["search_terms", { search: { gsc: { queries: [], pages: [] } } }, "这一段还没有搜索词"],
    ["decision_split", { approvals: [card(1)] }, "这一段还没有处理完的事"],
    ["mention_venues", {}, "这台机器上还没有公关岗位的数据"],
    ["mention_venues", { pr }, "这一段没有人提到品牌"],
    ["pr_replies", { pr }, "这一段我们还没回帖"],
    ["kol_funnel", {}, "这一段还没有"],
  ];
  for (const [id, members, note] of cases) assert.deepEqual(resultOf(id, members), { status: "empty", note }, id);
});

test("order channels are counted, with their sales in the brand's currency", () => {
  const ai = { referring_site: "https://chatgpt.com/" };
  // The AI row is 12,000.4 + 345 = 12,345.4, rounded in its note. The order without a source gets
  // no row. Shares are relative to the longest bar, so one direct order against two is 0.5.
  const orders = [order(9, 7, { landing_site: "/" }), order(2, 12_000.4, ai), order(1, 345, ai), order(1, 99)];
  assert.deepEqual(shown("order_channels", { orders, base_currency: "EUR" }, "rows"), [
    { label: "AI 助手", value: 2, note: "€12,345", tag: "AI", share: 1 },
    { label: "直接访问", value: 1, note: "€7", share: 0.5 },
  ]);
  assert.equal(shown("order_channels", { orders, base_currency: "CNY" }, "rows")[0]?.note, "12,345 CNY");
});

test("a customer is known by their address, however it is written and however long ago they ordered", () => {
  // Ann's order of 400 days ago isn't counted, but it makes her recent one returning. Bo's two are
  // both in range: the older is new and the later returning, whatever their order in the list. A
  // blank address is unknown.
  const orders = [
    order(3, 1, { email: "ann@example.com" }),
    order(400, 1, { email: " Ann@Example.com " }),
    order(2, 1, { email: "bo@example.com" }),
    order(5, 1, { email: "bo@example.com" }),
    order(1, 1, { email: " " }),
  ];
  assert.deepEqual(
    shown("new_vs_returning", { orders }, "parts").map(({ key, value }) => [key, value]),
    [
      ["new", 1],
      ["returning", 2],
      ["unknown", 1],
    ],
  );
});

test("decisions are split by what was decided, also after the card was applied", () => {
  // The card is 50 days old and was decided two days ago, so it is in range only by the time of
  // its decision.
  const decided = (action: DecisionAction, state: ApprovalItem["state"], by = "ann") =>
    card(50, { state, decision: { action, by, at: daysAgo(2), via: "workstation" } });
  const approvals = [
    decided("approve", "applied", "mandate"),
    decided("approve", "applied"),
    decided("approve_edited", "applied"),
    decided("approve_edited", "apply_failed"),
    decided("reject", "rejected"),
    decided("defer", "deferred"),
  ];
  // Five of the six cards are shown: a deferred one belongs to no part, while one that failed to
  // apply still counts as edited.
  assert.deepEqual(
    shown("decision_split", { approvals }, "parts").map(({ label, value }) => [label, value]),
    [
      ["AI 自己处理", 1],
      ["你点了通过", 1],
      ["你改过再发", 2],
      ["没要", 1],
    ],
  );
});

test("the five busiest venues get a bar each, and the rest share one", () => {
  // Nine mentions of eight venues, with "a" twice. The competitor's mention must be left out, or
  // "b" would have 2.
  const mentions = "aabcdefgh".split("").map((origin) => ({ origin, published_at: daysAgo(3) }));
  const rival = { origin: "b", published_at: daysAgo(3), group: "competitor" };
  const posts = [
    { venue: "a", excerpt: "quiet", published_at: daysAgo(1.5) },
    { venue: "z", excerpt: "liked", published_at: daysAgo(2), score: 4, replies: 1 },
  ];
  const pr = { mentions: [...mentions, rival], posts };
  const bars = shown("mention_venues", { pr }, "rows");
  assert.deepEqual(bars.slice(0, 2), [
    { label: "a", value: 2, note: "回 1", share: 1 },
    { label: "b", value: 1, note: "回 0", share: 0.5 },
  ]);
  // The venues f, g and h have 3 together against the longest bar's 2, so this share can exceed 1.
  assert.deepEqual(bars.slice(5), [{ label: "其他", value: 3, share: 1.5 }]);
  // The days are local: 1.5 days before NOW is already 14 March at UTC+8 but still the 13th in
  // UTC.
  assert.deepEqual(shown("pr_replies", { pr }, "rows"), [
    { post: "liked", sub: "z · 03-13", score: 4, replies: 1 },
    { post: "quiet", sub: "a · 03-14", score: null, replies: null },
  ]);
});

test("the six search terms with most clicks are listed", () => {
  const queries = [1, 7, 2, 6, 3, 5, 4].map((clicks) => ({
    key: `q${clicks}`,
    clicks,
    impressions: 9,
    ctr: 0,
    position: 2.26,
  }));
  const rows = shown("search_terms", { search: { gsc: { queries, pages: [] } } }, "rows");
  assert.deepEqual([rows.length, rows[0]], [6, { query: "q7", clicks: 7, impressions: 9, position: 2.3 }]);
});

test("an ads platform that reports no revenue has no return, rather than one of 0", () => {
  // The 999 is today's spend and stays out, which leaves a return of 50 / 20 = 2.5.
  const daily = [
    { platform: "x", date: "2026-03-14", spend: 10 },
    { platform: "meta", date: "2026-03-14", spend: 20, revenue: 50 },
    { platform: "meta", date: "2026-03-15", spend: 999, revenue: 1 },
  ] as const;
  assert.deepEqual(shown("ad_platforms", { ads: { campaigns: [], daily } }, "rows"), [
    { platform: "Meta 广告", spend: 20, revenue: 50, roas: 2.5 },
    { platform: "X 广告", spend: 10, revenue: null, roas: null },
  ]);
});

test("a dashboard's query becomes a funnel or a short table, over all of the position's channels", () => {
  const funnel = [40, 10, 5].map((count) => ({ stage: `s${count}`, label: `第 ${count}`, count }));
  const attribution = Array.from({ length: 9 }, (_, orders) => ({
    display_name: "n",
    channel: "tiktok",
    orders,
    revenue: 1,
  }));
  // The role is for one channel and the rows are of another, yet they aren't filtered out. The
  // table stops at eight of the nine.
  const members = { role_id: "kol.youtube", kol: { funnel, funnel_by_channel: {}, attribution } };
  // The last step is 5 / 10 = 50% of the one before and 5 / 40 = 12.5% of the first, which has no
  // rates itself.
  assert.deepEqual(shown("kol_funnel", members, "steps"), [
    { label: "第 40", value: 40 },
    { label: "第 10", value: 10, of_previous: 25, of_first: 25 },
    { label: "第 5", value: 5, of_previous: 50, of_first: 12.5 },
  ]);
  assert.equal(shown("kol_attribution", members, "rows").length, 8);
  assert.partialDeepStrictEqual(shown("kol_attribution", members, "rows"), [{ revenue: 1, currency: "USD" }]);

  assert.deepEqual(fromQueryTable("no.such", context()), { status: "empty", note: "这一块还没有" });
  assert.deepEqual(fromQueryTable("kol.funnel", context({ sources: [] })), {
    status: "not_connected",
    needs: [{ source: "kol", label: "红人库" }],
  });
  const social = { performance: [], scheduled: [{ channel: "x", excerpt: "no number", scheduled_at: NOW }] };
  assert.deepEqual(fromQueryFunnel("social.scheduled", context({ social })), { status: "empty", note: "这一段还没有" });
});

test("a trend is annotated with each day's first applied card, for the last six such days", () => {
  const applied = (days: number, title: string, kind = "price") =>
    card(days, { kind: "staged_change", state: "applied", title, payload: { kind } });
  // The first four cards all fall on 14 March. The refund and the card that wasn't applied are
  // passed over, so the earliest left is the one of 1.1 days ago. Its 19 characters are cut to 17
  // and an ellipsis, while 18 fit as they are. The other six days make seven in all, and the
  // oldest, 8 March, drops out.
  const approvals = [
    applied(1, "later"),
    applied(1.1, "字".repeat(19)),
    applied(1.2, "refund", "refund"),
    card(1.3),
    ...[2, 3, 4, 5, 6, 7].map((days) => applied(days, "字".repeat(18))),
  ];
  const events = reportEvents(context({ approvals }), windows.current);
  assert.deepEqual(
    [events.length, events[0], events[5]],
    [6, { date: "2026-03-09", label: "字".repeat(18) }, { date: "2026-03-14", label: `${"字".repeat(17)}…` }],
  );
});
