/*
 * Runs the queries of the shop, ads, creators, search, press, design and social sections, each on
 * a section built by hand. Most tests turn on the same two questions: which rows a role may see,
 * and what is shown where a figure is missing. A missing figure leads to an empty cell, a
 * "not_connected" status or a note, and is kept apart from a real 0. Roles are chosen through
 * `role_id`; without one, the context's "common.owner" sees the rows of several platforms or
 * channels.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  type AdsSection,
  type KolSection,
  type MonitorSummary,
  retroSummary,
  runQuery,
} from "../../src/blocks/index.ts";
import { context, daysAgo, order, scalarOf, tableOf } from "./contexts.ts";

test("the shop's figures come from the orders of the range, the unshipped ones from all", () => {
  const paid = { financial_status: "paid", currency: "EUR" };
  // Orders 1 and 2 lie in the range, 40 and 41 long before it. Order 1 is shipped and order 41
  // refunded, so neither waits for shipping.
  const orders = [
    order(1, 100, { ...paid, refunded_amount: 30, fulfillment_status: "fulfilled" }),
    order(2, 200, paid),
    order(40, 10, paid),
    order(41, 10, { financial_status: "refunded" }),
  ];
  // (100 + 200) / 2 = 150. The currency is that of the orders, not the context's USD.
  const { value, currency } = scalarOf("orders.average_value", { orders });
  assert.deepEqual([value, currency], [150, "EUR"]);
  // By amount, not by number of orders: 30 refunded of 300 is 10%.
  assert.equal(scalarOf("orders.refund_rate", { orders }).value, 10);
  assert.deepEqual(
    tableOf("orders.recent", { orders }).rows.map(({ id }) => id),
    ["order-1", "order-2"],
  );
  // Oldest first, unlike the recent orders, so that the longest wait stands on top.
  assert.deepEqual(
    tableOf("orders.unshipped", { orders }).rows.map(({ id }) => id),
    ["order-40", "order-2"],
  );
});

test("each ads platform keeps its own rows, for a role that sees several", () => {
  const ads: AdsSection = {
    campaigns: [
      { name: "a", platform: "meta", status: "active", metrics: { conversions: 3 } },
      { name: "b", platform: "google", status: "active", metrics: { conversions: 50 } },
      { name: "c", platform: "meta", status: "active" },
      { name: "d", platform: "meta", status: "paused", metrics: { conversions: 4 } },
    ],
    pixels: [
      { platform: "meta", event_name: "Purchase", status: "ok" },
      { platform: "google", event_name: "Lead", status: "ok", count_24h: 0 },
    ],
  };
  // 3 + 4 = 7, with the paused campaign included. The spark has one bar for each campaign that
  // reports conversions, not one for each day; "c" has no metrics and gets none.
  assert.deepEqual(scalarOf("ads.conversions.meta", { ads }), { value: 7, previous: 0, spark: [3, 4] });
  // A pixel without a count shows an empty cell, since 0 would say that it never fired.
  assert.deepEqual(tableOf("ads.pixel_health.meta", { ads }).rows, [
    { event_name: "Purchase", status: "ok", count_24h: "", last_fired_at: "", note: "" },
  ]);
});

test("a day's spend counts on that local day, and a figure that nobody reported is no zero", () => {
  const ads: AdsSection = {
    campaigns: [],
    daily: [
      { platform: "meta", date: "2026-03-14", spend: 40 },
      { platform: "google", date: "2026-03-15", spend: 5, revenue: 20 },
    ],
  };
  // At UTC-3 `NOW` is 01:00 on 15 March. Read as UTC midnights, both dates would slip to the
  // evening before and their bars would move one place to the left.
  assert.deepEqual(scalarOf("ads.spend", { ads, tz_offset_minutes: -180 }).spark, [0, 0, 0, 0, 0, 40, 5]);
  assert.equal(scalarOf("ads.spend", { ads, role_id: "ads.meta-custom" }).value, 40);
  // Meta reports spend but no revenue, so its 40 is left out of the divisor too: 20 / 5 = 4, not
  // 20 / 45.
  assert.equal(scalarOf("ads.roas", { ads }).value, 4);
  // Meta's rows hold no revenue at all, so this role gets no ratio instead of a ROAS of 0.
  assert.equal(runQuery("ads.roas", context({ ads, role_id: "ads.meta" }), "last_7d").status, "not_connected");
  // No row belongs to this role's platform, and that isn't reported as a spend of 0 either.
  assert.equal(runQuery("ads.spend", context({ ads, role_id: "ads.x" }), "last_7d").status, "not_connected");
});

test("the break-even hint runs from the stop-loss line up to the break-even line", () => {
  // The values sit on the edges: 0.9 is under the stop-loss line of 1, 1 is exactly on it, 2.5 is
  // exactly on the break-even line, and the last campaign has no ROAS.
  const campaigns = [0.9, 1, 2.5, undefined].map(
    (roas) => ({ name: "a", platform: "meta", status: "active", metrics: { roas } }) as const,
  );
  const break_even = { fixed_line: 1, note: "毛利率 40%", fill_url: "/margin" };
  const filled = tableOf("ads.campaigns.meta", {
    ads: { campaigns, break_even: { ...break_even, break_even_roas: 2.5 } },
  });
  // Only a ROAS of 1 gets the hint: the lower line is included, the upper one isn't.
  assert.deepEqual(
    filled.rows.map((row) => row.below_break_even),
    ["", "ROAS 1 高于止损线 1、低于盈亏线 2.5：按毛利算在亏（只提示，不自动停）", "", ""],
  );
  assert.deepEqual(filled.footer, { text: "毛利率 40%；只并排显示，自动止损仍按 ROAS < 1" });
  // Without `break_even_roas` the cell stays empty, and the footer gives the link for filling in
  // the margin instead of the note.
  const unfilled = tableOf("ads.campaigns.meta", { ads: { campaigns, break_even } });
  assert.equal(unfilled.rows[1]?.break_even, "");
  assert.deepEqual(unfilled.footer, { text: "没填毛利率，算不出盈亏线", href: "/margin", link_label: "去填" });
});

test("the funnel is the role's channel's, or counts people", () => {
  const funnel = (count: number) => [{ stage: "sourced", label: "找到了", count }];
  // Each list has its own count, so the number in a result tells which list it came from.
  const kol: KolSection = { funnel: funnel(9), funnel_people: funnel(7), funnel_by_channel: { youtube: funnel(4) } };
  // The owner gets the count of people, or the plain funnel where there is none. A channel role
  // gets its channel's list. Where lists by channel exist but lack the role's own, the stage stays
  // with 0, so that totals of other channels don't pass for its own.
  const cases = [
    ["common.owner", kol, 7],
    ["common.owner", { funnel: funnel(9) }, 9],
    ["kol.youtube", kol, 4],
    ["kol.x", kol, 0],
    ["kol.x", { funnel: funnel(9) }, 9],
  ] as const;
  for (const [role_id, section, count] of cases)
    assert.deepEqual(tableOf("kol.funnel", { role_id, kol: section }).rows, funnel(count));
});

test("a retrospective says whether it paid off, and never rounds that up", () => {
  // 299.99 / 120 is just under 2.5 and has to read 2.4. But 3.3 / 1.1 comes out as
  // 2.9999999999999996 in floating point and still has to read 3, so plain flooring isn't enough.
  // With nothing spent there is no multiple to give. In the "not_yet" rows the share is rounded to
  // the nearest per cent (200 / 300 gives 67%), and 0 / 0 must come out as 0%. For "unknown", the
  // amount spent decides which reason is given.
  const cases = [
    ["worth", 120, 300, "花了 120 USD · 带来 300 USD · 值（回本 2.5 倍）"],
    ["worth", 120, 299.99, "花了 120 USD · 带来 299.99 USD · 值（回本 2.4 倍）"],
    ["worth", 1.1, 3.3, "花了 1.1 USD · 带来 3.3 USD · 值（回本 3 倍）"],
    ["worth", 0, 1234.567, "花了 0 USD · 带来 1,234.57 USD · 值"],
    ["not_yet", 300, 200, "花了 300 USD · 带来 200 USD · 还没回本（回了 67%）"],
    ["not_yet", 0, 0, "花了 0 USD · 带来 0 USD · 还没回本（回了 0%）"],
    ["unknown", 0, 0, "花了 0 USD · 带来 0 USD · 还没记付款，值不值算不出来"],
    ["unknown", 50, 0, "花了 50 USD · 带来 0 USD · 没建追踪链接，带来多少算不出来"],
  ] as const;
  for (const [verdict, spent, revenue, text] of cases)
    assert.equal(retroSummary({ verdict, spent, revenue, currency: "USD" }), text);
});

test("the retrospective table ranks the channel's creators by revenue, then by spend", () => {
  const row = { channel: "youtube", currency: "USD", verdict: "unknown" } as const;
  // "dear" and "cheap" tie at no revenue, so spend decides, the higher first. "elsewhere" has the
  // most revenue but belongs to another channel.
  const retro = [
    { ...row, display_name: "cheap", spent: 10, revenue: 0 },
    { ...row, display_name: "dear", spent: 90, revenue: 0 },
    { ...row, display_name: "best", spent: 100, revenue: 256, clicks: 300 },
    { ...row, display_name: "elsewhere", spent: 1, revenue: 999, channel: "x" },
  ];
  const { rows } = tableOf("kol.retro", { role_id: "kol.youtube", kol: { funnel: [], retro } });
  // 100 / 300 clicks gives a cost of 0.33, and 256 / 100 gives 2.56, shown as 2.6. The other two
  // have neither clicks nor revenue, and their cells stay empty rather than 0.
  assert.deepEqual(
    rows.map(({ name, cpc, roi }) => [name, cpc, roi]),
    [
      ["best", 0.33, 2.6],
      ["dear", "", ""],
      ["cheap", "", ""],
    ],
  );
});

test("Search Console shows paths and percent, or one row that says why there are none", () => {
  const pages = [
    { key: "https://shop.example/products/tent?ref=1", clicks: 3, impressions: 90, ctr: 0.033333, position: 4.2 },
  ];
  const gsc = { queries: [], pages };
  // The host and the query string go, and the rate becomes a percentage: 0.033333 turns into 3.33.
  // Clicks, impressions and position pass through as they are.
  assert.deepEqual(tableOf("gsc.pages", { search: { gsc } }).rows, [{ ...pages[0], key: "/products/tent", ctr: 3.33 }]);
  // Having to pick a site and a note from the source each replace the default sentence. It stands
  // in the `key` column, with the figures empty.
  const notes = [
    [gsc, "这一周 Search Console 里没有数"],
    [{ ...gsc, note: "配额用完了" }, "配额用完了"],
    [{ ...gsc, needs_pick: true }, "连上了，先选一下是哪个站点"],
  ] as const;
  for (const [reading, key] of notes) {
    assert.deepEqual(tableOf("gsc.queries", { search: { gsc: reading } }).rows, [
      { key, clicks: "", impressions: "", ctr: "", position: "" },
    ]);
  }
});

test("a watch that has never pulled counts no mentions, not even none", () => {
  // One watch exists but `pulled_ever` is false, so an empty list is no evidence of silence, and a
  // 0 would claim that it is.
  const pr = { mentions: [], posts: [], monitor: { total: 1, pulled_ever: false, failed: 0, failures: [] } };
  for (const name of ["pr.mention_count", "pr.negative_share"]) {
    assert.equal(runQuery(name, context({ pr }), "last_7d").status, "not_connected", name);
  }
});

test("Analytics compares two weeks, once a property is picked", () => {
  const totals = (sessions: number) => ({ sessions, active_users: 0, purchases: 0, revenue: 0 });
  // (90 - 120) / 120 = -25%. Only two totals are known, so the spark is just those two, the
  // earlier first.
  assert.deepEqual(scalarOf("ga4.sessions", { search: { ga4: { current: totals(90), previous: totals(120) } } }), {
    value: 90,
    previous: 120,
    delta_pct: -25,
    spark: [120, 90],
  });
  assert.equal(
    runQuery("ga4.sessions", context({ search: { ga4: { needs_pick: true } } }), "last_7d").status,
    "not_connected",
  );
});

test("the evidence of a search term names the figures that there are", () => {
  // `evidence` has no impressions, and the text leaves them out. Clicks of 0 are a known figure
  // and must stay, which a test for truthiness would get wrong.
  const picks = [
    { query: "tent", suggestion: "改标题", evidence: { wow_pct: -12, clicks: 0, ctr: 0.01234, position: 8.456 } },
  ];
  assert.equal(
    tableOf("seo.picks", { seo: { picks } }).rows[0]?.evidence,
    "点击 0 · 点击率 1.23% · 排名 8.46 · 周环比 -12%",
  );
});

test("the mentions' footer says when an empty table proves nothing", () => {
  const mention = { origin: "r/camping", published_at: daysAgo(1) };
  // Five labels, so that the last case can show that the footer names just three of them while
  // still giving the full number of failures.
  const failing: MonitorSummary = {
    total: 6,
    pulled_ever: true,
    failed: 5,
    failures: ["a", "b", "c", "d", "e"].map((label) => ({ label })),
  };
  // An invitation to add a watch appears only if there are no watches and no mentions. A table
  // that is empty after a complete pull needs no explanation, and neither does one without monitor
  // data.
  const cases = [
    [undefined, [], undefined],
    [{ ...failing, total: 0 }, [], "还没有监控源：跟我说「帮我盯一下」，我先列一份要建的 Google 提醒。"],
    [{ ...failing, total: 0 }, [mention], undefined],
    [{ ...failing, pulled_ever: false }, [], "监控源还没拉成过一次——这张表空着不等于没人提。"],
    [{ ...failing, failed: 0, failures: [] }, [], undefined],
    [failing, [], "5 条监控源这次没拉到（「a」、「b」、「c」），那几块没有数，不等于没人提。"],
  ] as const;
  for (const [monitor, mentions, text] of cases)
    assert.equal(tableOf("pr.mentions", { pr: { mentions, posts: [], monitor } }).footer?.text, text);
});

test("a competitor's mentions are listed but not counted, and an unknown code shows as stored", () => {
  // "constructor" is inherited by every plain object, so looking the code up carelessly would
  // yield a function instead of the stored text. The older mention comes first here, and the table
  // has to turn the order round.
  const mentions = [
    { origin: "news", published_at: daysAgo(2), group: "competitor", competitor: "Acme", status: "constructor" },
    { origin: "news", published_at: daysAgo(1), status: "responded" },
  ];
  const pr = { mentions, posts: [] };
  assert.deepEqual(
    tableOf("pr.mentions", { pr }).rows.map(({ group, status }) => [group, status]),
    [
      ["自家", "回过了"],
      ["竞品 · Acme", "constructor"],
    ],
  );
  // Only the brand's own mention counts; the competitor's is in the table but not in this figure.
  assert.equal(scalarOf("pr.mention_count", { pr }).value, 1);
});

test("design requests and social posts are those of the role's own duty and channel", () => {
  const request = { duty: "dtc", title: "横幅", status: "awaiting_pick", created_at: daysAgo(1) };
  // One request fits, one has another duty and one is already delivered.
  const design = { requests: [request, { ...request, duty: "ads" }, { ...request, status: "delivered" }] };
  assert.deepEqual(tableOf("design.open_requests", { role_id: "design.dtc-custom", design }).rows, [
    { title: "横幅", status: "等你挑", created_at: "2026-03-14", due_at: "" },
  ]);
  // The owner role has no design duty, so none of the requests is listed.
  assert.deepEqual(tableOf("design.open_requests", { design }).rows, []);

  const post = { excerpt: "", published_at: daysAgo(1) };
  // The second channel's name begins with the first's, so matching by prefix would give the
  // "facebook" role 15 instead of 10. The 5 are views that stand in for missing impressions.
  const social = {
    performance: [
      { ...post, channel: "facebook", impressions: 10 },
      { ...post, channel: "facebook_group", views: 5 },
    ],
  };
  assert.equal(scalarOf("social.impressions", { role_id: "social.facebook", social }).value, 10);
  assert.equal(scalarOf("social.impressions", { social }).value, 15);
  // No post reports new followers, so there is no figure at all, not a sum of 0.
  assert.equal(runQuery("social.new_followers", context({ social }), "last_7d").status, "not_connected");
});
