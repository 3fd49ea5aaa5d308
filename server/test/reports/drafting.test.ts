/*
 * Follows a report over the HTTP API from a sentence to a draft, and on to a pinned report that
 * can be given more blocks. A draft belongs to one person and lasts a day; pinning makes a report
 * whose version goes up with each block added. Where a test moves the clock, the order of its
 * steps matters, since a draft's age is measured on the server's clock.
 */
import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { AddedBlock, ListedReport } from "@plenvaro/api";
import type { ComputedReport, ReportSummary } from "@plenvaro/deck/reports";
import { dataOf, Person, startChildServer, startTestServer } from "../../src/testing/index.ts";
import { orderOf, RISING_SALES, shopWith } from "../workstation/test-shop.ts";
import { draftOf, HOUR, pinnedBy, refusalOf } from "./reports-kit.ts";

test("a sentence gives a draft; pinned, it outlasts a kill and takes each further block once", async (t) => {
  const server = await startChildServer(t);
  const { owner } = server;
  const { report: draft, reads } = await draftOf(owner, "订单都是从哪来的");
  assert.deepEqual([draft.title, draft.created?.prompt, reads], ["订单从哪来", "订单都是从哪来的", []]);
  const pin = { position: "site", duty: "dtc.store", refresh: "weekly", title: "我的渠道" };
  const { status, data } = await owner.post<ReportSummary>(`/v1/reports/${draft.id}/pin`, pin);
  assert.deepEqual([status, data.title, data.refresh], [201, "我的渠道", "weekly"]);

  await server.kill();
  // Looks for the name inside each path, which also takes in SQLite's side files such as the -wal,
  // where late writes may still be after a kill.
  const files = readdirSync(server.dataDir, { recursive: true, encoding: "utf8" }).filter((name) =>
    name.includes("reports.sqlite"),
  );
  const stored = files.map((name) => readFileSync(join(server.dataDir, name), "utf8")).join("");
  // Finding the id in plain text shows that the right bytes were read, so the absence of the
  // sentence means something.
  assert.ok(stored.includes(data.id) && !stored.includes("订单都是从哪来的"), "the person's words are sealed");
  await server.restart();
  const add = (prompt: string) => dataOf(owner.post<AddedBlock>(`/v1/reports/${data.id}/blocks`, { prompt }));
  assert.deepEqual(await add("加一块：分新老客"), { changed: true, answer: "加了一块「新客和老客」", version: 2 });
  assert.deepEqual(await add("加一块：分新老客"), { changed: false, answer: "「新客和老客」已经在这份里了" });
  // A repeated block leaves the version alone: pinned at 1, customers makes 2, sales makes 3, and
  // the unknown request below changes nothing. The ids of added blocks end in the version that
  // brought them.
  assert.deepEqual([(await add("销售走势")).changed, (await add("销售走势")).changed], [true, false]);
  assert.match((await add("随便来点")).answer, /^没认出要加哪一块/);

  const { blocks } = await dataOf(owner.get<ComputedReport>(`/v1/reports/${data.id}`));
  assert.deepEqual(
    blocks.map(({ id }) => id),
    ["kpis", "order_channels", "customers-2", "sales-3"],
  );
  const listed = await dataOf(owner.get<ListedReport[]>("/v1/reports?position=site&duty=dtc.store"));
  assert.deepEqual(
    listed.map(({ id, version }) => [id, version]),
    [
      [data.id, 3],
      ["shop-sales", undefined],
    ],
  );
});

test("a draft tells what it read, and knows a customer who last ordered years ago", async (t) => {
  // Ann's first order lies 900 days back, outside the 30 days in which two orders are counted, and
  // must still make her the returning customer. Bo is the new one.
  const orders = [
    orderOf("1", 900, 10, { email: "ann@example.com" }),
    orderOf("2", 2, 10, { email: "ann@example.com" }),
    orderOf("3", 2, 10, { email: "bo@example.com" }),
  ];
  const { owner } = await startTestServer(t, { features: [shopWith(orders).feature] });
  const { report, reads } = await draftOf(owner, "分新老客看看");
  assert.deepEqual(reads, ["读了店铺后台近 30 天的 2 笔订单"]);
  assert.partialDeepStrictEqual(report.blocks[1], {
    payload: {
      parts: [
        { key: "new", value: 1 },
        { key: "returning", value: 1 },
      ],
    },
  });
  assert.equal((await pinnedBy(owner, "分新老客看看")).headline.value, 1);
  assert.equal((await dataOf(owner.get<ListedReport[]>("/v1/reports")))[0]?.headline.value, 1);
  assert.partialDeepStrictEqual(await dataOf(owner.post("/v1/reports/drafts", { prompt: "你好" })), { matched: false });
});

test("somebody of another position gets the report for their own, if it may read the figures", async (t) => {
  const server = await startTestServer(t);
  const seller = await server.addPerson({ role_id: "b2b.sales" });
  const { report, duty } = await draftOf(seller, "AI 自己处理了多少");
  assert.deepEqual([report.position, duty], ["b2b", "b2b.sales"]);
  assert.equal(
    await refusalOf(seller.post("/v1/reports/drafts", { prompt: "广告花费" })),
    "403 这份报表要的职责你没有",
  );
});

test("a draft lasts a day; drafts and pinned reports are their person's own, in their own brand", async (t) => {
  const server = await startTestServer(t, { features: [shopWith(RISING_SALES).feature] });
  const { owner } = server;
  const { id: pinned } = await pinnedBy(owner, "销售");
  const { id: draft } = (await draftOf(owner, "销售")).report;
  const pin = { position: "site", refresh: "daily" };
  const unchangeable = "404 默认报表不能在这里改；说一句做一份新的";

  // A second owner in the same brand and a client of another brand must get the same answers:
  // being an owner opens nobody else's reports.
  for (const other of [await server.addPerson({ role_id: "common.owner" }), await server.addBrand()]) {
    for (const path of [pinned, `${pinned}/snapshots`, `${pinned}?at=${server.now()}`]) {
      assert.equal(await refusalOf(other.get(`/v1/reports/${path}`)), `404 没有这份报表：${pinned}`);
    }
    assert.equal(await refusalOf(other.get(`/v1/reports/${draft}`)), `404 没有这份报表：${draft}`);
    assert.equal(await refusalOf(other.post(`/v1/reports/${draft}/pin`, pin)), "404 这份草稿找不到了，再说一次");
    assert.equal(await refusalOf(other.post(`/v1/reports/${pinned}/blocks`, { prompt: "新老客" })), unchangeable);
    assert.ok(!JSON.stringify(await dataOf(other.get("/v1/reports"))).includes(pinned));
  }
  assert.equal(await refusalOf(owner.post("/v1/reports/shop-sales/blocks", { prompt: "新老客" })), unchangeable);

  // A draft's day is exactly 24 hours: one tick before the end it still opens, and one tick later
  // it cannot be pinned. Opening it leaves no snapshot.
  await server.moveClock(24 * HOUR - 1);
  await dataOf(owner.get(`/v1/reports/${draft}`));
  assert.deepEqual(await dataOf(owner.get(`/v1/reports/${draft}/snapshots`)), []);
  await server.moveClock(1);
  assert.equal(await refusalOf(owner.post(`/v1/reports/${draft}/pin`, pin)), "404 这份草稿找不到了，再说一次");
});

test("pinned reports keep their order and every block when changed at once, and only a person changes them", async (t) => {
  const server = await startTestServer(t, { features: [shopWith(RISING_SALES).feature] });
  const { owner } = server;
  const older = await pinnedBy(owner, "销售");
  await server.moveClock(HOUR);
  const newer = await pinnedBy(owner, "订单从哪来");
  const blocks = `/v1/reports/${older.id}/blocks`;
  // Sent without waiting for each other. The two equal prompts add one block between them and the
  // third adds another, so version 1 becomes 3; a lost update would show as a lower number.
  await Promise.all(["新老客", "新老客", "按周"].map((prompt) => dataOf(owner.post(blocks, { prompt }))));
  // The older report was changed last and still comes second: a change does not move a report up
  // the list.
  assert.partialDeepStrictEqual(await dataOf(owner.get("/v1/reports")), [
    { id: newer.id, version: 1 },
    { id: older.id, version: 3 },
  ]);

  const { person_id, workspace_id, assignment_id } = owner;
  // The token carries the owner's own ids, so the 403s below come from its kind and not from
  // missing rights.
  const { token } = server.inside.identity.issue("runtime", person_id, workspace_id, HOUR);
  const run = new Person(() => server.url, { person_id, workspace_id, assignment_id, token });
  const pin = `/v1/reports/${(await draftOf(run, "销售")).report.id}/pin`;
  assert.equal((await run.post(pin, { position: "site", refresh: "daily" })).status, 403);
  assert.equal((await run.post(blocks, { prompt: "渠道" })).status, 403);
});
