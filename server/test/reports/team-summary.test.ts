/*
 * Checks what the owner gets from GET /v1/summary on a started test server: the words of the five
 * panels, the numeric signals and the tally of the day. Panels are compared as plain strings in a
 * fixed order, so the tests rely on their positions: sales come first, SEO second and support
 * last. The last test also compares a panel with the block that the position reads at its own
 * desk.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { TeamSummary } from "@plenvaro/api";
import { sourceStatus } from "@plenvaro/deck/blocks";
import { defineFeature } from "../../src/assembly/feature.ts";
import { dataOf, sample, startTestServer, type Client } from "../../src/testing/index.ts";
import { atDesk } from "../workstation/desk-kit.ts";
import { RISING_SALES, shopWith } from "../workstation/test-shop.ts";
import { HOUR, refusalOf } from "./reports-kit.ts";

const summaryOf = (owner: Client) => dataOf(owner.get<TeamSummary>("/v1/summary"));
/**
 * A panel that isn't ok carries a reason instead of text; taking either keeps one string per
 * panel, so indexes stay stable.
 */
const wordsOf = ({ panels }: TeamSummary) => panels.map((panel) => (panel.status === "ok" ? panel.text : panel.reason));

test("without a shop or a team, each panel says why it is empty", async (t) => {
  const { owner } = await startTestServer(t);
  const summary = await summaryOf(owner);
  assert.deepEqual(wordsOf(summary), [
    "店铺没连",
    "没人担「SEO 与 GEO」",
    "没人担社媒",
    "没人担红人营销",
    "没人担客服",
  ]);
  assert.deepEqual(summary.signals, {});
});

test("the owner reads the sales, the load of all who do support, and today's tally", async (t) => {
  const server = await startTestServer(t, { features: [shopWith(RISING_SALES).feature, sample] });
  // Two people hold the support role and draft one reply each, so the 2 in the support panel can
  // come only from adding up both holders.
  for (const text of ["您好，已经发货。", "您好，明天到。"]) {
    const agent = await server.addPerson({ role_id: "dtc.support" });
    await dataOf(agent.post("/v1/sample/drafts", { text }));
  }
  await server.moveClock(HOUR);
  const summary = await summaryOf(server.owner);
  const [sales, , , , support] = wordsOf(summary);
  assert.equal(sales, "销售额 300 USD、2 单，比前 7 天 +50%");
  assert.equal(support, "客服近 7 天起草回信 2 封，现在还压着 2 封待回复");
  assert.deepEqual(summary.signals, { sales_change: 50, pending_replies: 2 });
  assert.deepEqual(summary.today, { date: "2026-03-02", ai_handled: 0, handled: 0, auto_sent: 0, intercepted: 2 });

  // Moves on to the next date: the two intercepted drafts counted for 2026-03-02 must not carry
  // over, so the tally starts again at 0.
  await server.moveClock(24 * HOUR);
  assert.partialDeepStrictEqual((await summaryOf(server.owner)).today, { date: "2026-03-03", intercepted: 0 });
});

test("page revenue is what an SEO position sees at its own desk, if one may read the shop", async (t) => {
  const search = defineFeature({
    name: "test-search",
    dashboard: {
      sources: ["gsc"],
      // Rows are given to the SEO role alone. The 75 USD in the owner's summary therefore proves
      // that the figure was read as the SEO position, not as the owner.
      read: (_module, { assignment }) => ({
        sources: [sourceStatus("gsc", true)],
        seo: { page_revenue: assignment.role_id === "dtc.seo" ? [{ page: "/tents", revenue: 75 }] : [] },
      }),
    },
  });
  const server = await startTestServer(t, { features: [shopWith([]).feature, search] });
  const withoutRanges = await server.addPerson({ role_id: "dtc.seo" });
  const path = `/v1/positions/${withoutRanges.assignment_id}/blocks/seo.page_revenue`;
  assert.equal(await refusalOf(withoutRanges.get(path)), "403 无权读这个数据源：shop");
  // Read while the one SEO holder is still refused the shop, so the panel shows a reason and not
  // the revenue.
  const before = wordsOf(await summaryOf(server.owner))[1];

  const seo = await server.addPerson({ role_id: "dtc.seo" });
  // The range on the brand is what lets a position read shop data; the holder above has none and
  // gets the 403.
  server.inside.roles.assignments.update(seo.assignment_id, { ranges: [{ kind: "brand", id: seo.workspace_id }] });
  assert.partialDeepStrictEqual(
    [before, wordsOf(await summaryOf(server.owner))[1], await atDesk(seo, "blocks/seo.page_revenue")],
    ["店铺没连", "自然搜索带来的页面收入 75 USD，最多的是 /tents", { payload: { rows: [{ revenue: 75 }] } }],
  );
});
