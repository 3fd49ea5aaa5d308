/*
 * Checks the sentences that the summary readers write for each panel. A reader takes a
 * `SummaryInput` and returns either a finding, with its text and sometimes a signal, or a gap with
 * the reason why there is nothing to say. `input` supplies connected contexts without data, so
 * that a test names only what matters to it, and `said` reduces either outcome to its sentence.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  type PanelReading,
  readContent,
  readKol,
  readSocial,
  readStore,
  readSupport,
  type SummaryInput,
} from "../../src/blocks/index.ts";
import { card, context, daysAgo, order } from "./contexts.ts";

/**
 * With this list the content reader gets past its check for a holder, so a copied role such as
 * "dtc.seo-custom" counts as holding the duty.
 */
const held = ["dtc.seo-custom", "dtc.support@1", "social.x", "kol.x"];

function input(members: Partial<SummaryInput>): SummaryInput {
  // `members` replaces whole contexts. An explicit `support: undefined` also overrides the
  // default, which is how a test says that there is no support context.
  return { base: context(), held, content: context(), support: context(), ...members };
}

function said(reading: PanelReading): string {
  return "gap" in reading ? reading.gap.reason : reading.finding.text;
}

test("an empty panel says why", () => {
  const offline = context({ sources: [] });
  const social = context({ social: { performance: [] } });
  // The order of a reader's checks shows here. Content looks for a holder first, then for the
  // connection, then for data. Social needs both a social section in the context and a holder, so
  // the default input gives the same reason as an empty `held`.
  const cases: [(summary: SummaryInput) => PanelReading, Partial<SummaryInput>, string][] = [
    [readStore, { base: offline }, "店铺没连"],
    [readContent, { held: [] }, "没人担「SEO 与 GEO」"],
    [readContent, { content: offline }, "店铺没连"],
    [readContent, {}, "还没出过按页收入周报"],
    [readSocial, {}, "没人担社媒"],
    [readSocial, { base: social, held: [] }, "没人担社媒"],
    [readSocial, { base: social }, "近 30 天没有发帖数据"],
    [readKol, { held: [] }, "没人担红人营销"],
    [readKol, { base: offline }, "红人源没连"],
    [readKol, {}, "还没有归到红人的订单"],
    [readSupport, { support: undefined }, "没人担客服"],
    [readSupport, { support: offline }, "审批源没开"],
  ];
  for (const [read, members, reason] of cases) assert.equal(said(read(input(members))), reason);
});

test("sales are compared with the week before, where that had any", () => {
  // The orders of 1 and 8 days ago fall into the two weeks compared: (300 - 200) / 200 = +50%.
  // Without earlier sales there is nothing to divide by, so the signal says "none" rather than a
  // number.
  const cases = [
    [[order(1, 300), order(8, 200)], "销售额 300 USD、1 单，比前 7 天 +50%", 50],
    [[order(1, 1200.5)], "销售额 1,200.5 USD、1 单（前 7 天没有数，比不了）", "none"],
  ] as const;
  for (const [orders, text, change] of cases) {
    const reading = readStore(input({ base: context({ orders }) }));
    assert.ok("finding" in reading);
    assert.deepEqual([reading.finding.text, reading.signal], [text, { change }]);
  }
});

test("page revenue adds up every page, and names the first of the best", () => {
  const textFor = (...revenues: number[]) => {
    const page_revenue = revenues.map((revenue, index) => ({ page: `/page-${index}`, revenue }));
    return said(readContent(input({ content: context({ base_currency: "EUR", seo: { page_revenue } }) })));
  };
  // 1 + 50 + 50 + 30 × 1 = 131 over 33 pages, so the sum can't come from a shortened list. Pages 1
  // and 2 tie at 50, and the earlier one is named.
  assert.equal(
    textFor(1, 50, 50, ...Array.from({ length: 30 }, () => 1)),
    "自然搜索带来的页面收入 131 EUR，最多的是 /page-1",
  );
  // Where no page earned anything, none is called the best.
  assert.equal(textFor(0, 0), "自然搜索带来的页面收入 0 EUR");
});

test("views stand in for impressions", () => {
  const post = { channel: "x", excerpt: "", published_at: daysAgo(20) };
  // Views count only where impressions are missing: 1000 + 500 = 1,500, without the 9. The last
  // post has neither figure but is still one of the three.
  const performance = [{ ...post, impressions: 1000, views: 9, new_followers: 4 }, { ...post, views: 500 }, post];
  assert.equal(
    said(readSocial(input({ base: context({ social: { performance } }) }))),
    "社媒近 30 天发了 3 条，曝光 1,500、新增关注 4",
  );
});

test("creators' revenue has a sum for each currency", () => {
  const row = { display_name: "Ada", channel: "x", orders: 1 };
  // A row without a currency is taken to be in the base currency, USD here, so 100 and 20 make 120
  // USD, while the yen stay a sum of their own.
  const attribution = [
    { ...row, revenue: 100 },
    { ...row, revenue: 5000, currency: "JPY" },
    { ...row, revenue: 20, currency: "USD" },
  ];
  assert.equal(
    said(readKol(input({ base: context({ kol: { funnel: [], attribution } }) }))),
    "红人链接带来 3 单、120 USD + 5,000 JPY",
  );
});

test("support counts the week's drafts, and all that still wait", () => {
  // Cards 1, 2 and 3 were drafted within the week, whatever became of them. Cards 3 and 30 are
  // still pending, and age doesn't matter for that count.
  const approvals = [card(1, { state: "applied" }), card(2, { state: "rejected" }), card(3), card(30)];
  const reading = readSupport(input({ support: context({ approvals }) }));
  assert.ok("finding" in reading);
  assert.deepEqual(
    [reading.finding.text, reading.signal],
    ["客服近 7 天起草回信 3 封，现在还压着 2 封待回复", { pending: 2 }],
  );
});
