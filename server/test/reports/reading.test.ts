/*
 * Checks who may open a report, which figures it then holds and when an opening leaves a snapshot.
 * Most tests put fixed orders behind a test shop, open reports over HTTP as different people and
 * search the answers for the one large order. Rights are tried wherever a figure could come out:
 * the computed report, its snapshots, drafts, pinned reports and the list. The last two tests need
 * no server.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ListedReport, SnapshotEntry } from "@plenvaro/api";
import { sourceStatus } from "@plenvaro/deck/blocks";
import { DEFAULT_REPORTS, reportNeeds, type ComputedReport } from "@plenvaro/deck/reports";
import { loadBundledPositions } from "@plenvaro/roles";
import { defineFeature } from "../../src/assembly/feature.ts";
import { lastSlot } from "../../src/reports/snapshots.ts";
import { dataOf, givePosition, startTestServer, type Client } from "../../src/testing/index.ts";
import { mayReadSource } from "../../src/workstation/dashboard/source-rights.ts";
import { orderOf, shopWith } from "../workstation/test-shop.ts";
import { draftOf, HOUR, pinnedBy, refusalOf } from "./reports-kit.ts";

/**
 * The second order lies 100 days back, outside a 90 day range but within the 90 days before it.
 * That is where the previous value of 40 comes from below.
 */
const ORDERS = [orderOf("1", 2, 7771.5, { email: "ann@example.com", landing_site: "/" }), orderOf("2", 100, 40)];
/**
 * The amount can come out raw as 7771.5 or rounded as 7,772, and both must be caught.
 */
const ORDER_FIGURE = /7771\.5|7,772/;
const SALES = "/v1/reports/shop-sales";

const snapshotsOf = (person: Client, path: string) => dataOf(person.get<SnapshotEntry[]>(`${path}/snapshots`));

test("a person has the reports of the positions they hold, over the range they ask for", async (t) => {
  const server = await startTestServer(t, { features: [shopWith(ORDERS).feature] });
  const member = await server.addPerson();
  assert.deepEqual(await dataOf(member.get("/v1/reports")), []);
  assert.equal(await refusalOf(member.get(SALES)), "403 这份报表要的职责你没有");

  await givePosition(server, member, "site");
  const listed = await dataOf(member.get<ListedReport[]>("/v1/reports"));
  assert.deepEqual(
    listed.map(({ id, headline }) => [id, headline.text ?? headline.status]),
    [
      ["shop-sales", "$7,772"],
      ["search-traffic", "not_connected"],
    ],
  );
  const { blocks } = await dataOf(member.get<ComputedReport>(`${SALES}?range=90d`));
  assert.partialDeepStrictEqual(blocks[0], { payload: { tiles: [{ key: "sales", value: 7771.5, previous: 40 }] } });
  assert.equal(await refusalOf(member.get(`${SALES}?range=last_7d`)), "400 range 只能是 7d / 30d / 90d");
});

test("each built-in report is for roles of its position, which may read all that it shows", async (t) => {
  const server = await startTestServer(t);
  const { person_id, workspace_id } = await server.addPerson();
  const ranges = [{ kind: "brand", id: workspace_id }];
  for (const spec of DEFAULT_REPORTS) {
    const position = [...loadBundledPositions().values()].find(({ id }) => id === spec.position);
    for (const role_id of spec.duties) {
      assert.ok(
        position?.roles.some(({ role }) => role === role_id),
        `${spec.id}: ${role_id}`,
      );
      // mayReadSource is asked about an assignment, so each role is really given to the person,
      // over the whole brand, before its sources are tried.
      const { id } = server.inside.roles.assignments.create({
        person_id,
        workspace_id,
        role_id,
        ranges,
        granted_by: person_id,
      });
      const unreadable = reportNeeds(spec, "30d").sources.filter((source) => !mayReadSource(server.inside, id, source));
      assert.deepEqual(unreadable, [], `${spec.id}: ${role_id}`);
    }
  }
});

test("a position that may not read the shop finds no order figure, also after the owner opened the report", async (t) => {
  const shop = shopWith(ORDERS);
  const server = await startTestServer(t, { features: [shop.feature] });
  assert.match(JSON.stringify(await dataOf(server.owner.get(SALES))), ORDER_FIGURE);
  // The owner has just opened the report at this moment, so a snapshot for it exists. The requests
  // below must not hand that one to somebody else.
  const at = `?at=${server.now()}`;
  assert.match(JSON.stringify(await dataOf(server.owner.get(SALES + at))), ORDER_FIGURE);

  assert.equal(await refusalOf((await server.addPerson()).get(SALES + at)), "403 这份报表要的职责你没有");
  // Without a range, the role reads no order.
  const clerk = await server.addPerson({ role_id: "dtc.store" });
  // The clerk may open the report but has no snapshot of it yet, hence 404 and not the owner's
  // figures. The same request succeeds further down, after the clerk's own opening.
  assert.equal(await refusalOf(clerk.get(SALES + at)), "404 没有这一张快照");
  assert.equal((await clerk.get("/v1/summary")).status, 403);

  const report = await dataOf(clerk.get<ComputedReport>(SALES));
  assert.deepEqual(
    report.blocks.map(({ id, status }) => [id, status]),
    [
      ["order_channels", "not_connected"],
      ["new_vs_returning", "not_connected"],
    ],
  );
  const answers = [
    report,
    await dataOf(clerk.get(SALES + at)),
    await draftOf(clerk, "销售"),
    await pinnedBy(clerk, "订单从哪来"),
    await dataOf(clerk.get("/v1/reports")),
  ];
  // Wider than ORDER_FIGURE: no value field, whatever it holds, and no count of orders read may
  // appear either.
  assert.doesNotMatch(JSON.stringify(answers), /7771\.5|7,772|"value"|笔订单/);
  assert.ok(!shop.asked.includes("dtc.store"));
});

test("a person who loses the right to a source loses their snapshots of it", async (t) => {
  const server = await startTestServer(t, { features: [shopWith(ORDERS).feature] });
  const clerk = await server.addPerson({ role_id: "dtc.store" });
  // The same person now holds two assignments. The figures come through this one, although the
  // requests are made with the clerk's client.
  const { assignment_id } = await server.addPerson({ role_id: "common.owner", person_id: clerk.person_id });
  assert.match(JSON.stringify(await dataOf(clerk.get(SALES))), ORDER_FIGURE);
  assert.equal((await snapshotsOf(clerk, SALES)).length, 1);

  server.inside.roles.assignments.revoke(assignment_id);
  // The snapshot was taken while the right was there. Rights are looked at again on reading, so it
  // is gone from the list and from its own address.
  assert.deepEqual(await snapshotsOf(clerk, SALES), []);
  assert.equal(await refusalOf(clerk.get(`${SALES}?at=${server.now()}`)), "404 没有这一张快照");
});

test("opening a report keeps one snapshot for each slot and range, and reading one computes nothing", async (t) => {
  const shop = shopWith(ORDERS);
  const server = await startTestServer(t, { features: [shop.feature] });
  const { owner } = server;
  const first = server.now();
  const path = `/v1/reports/${(await pinnedBy(owner, "销售", "on_open")).id}`;
  await server.moveClock(HOUR);
  await dataOf(owner.get(path));
  // Pinning left this snapshot. An opening exactly an hour later still falls in its slot and adds
  // none; the one a minute after that does.
  assert.deepEqual(await snapshotsOf(owner, path), [{ at: first, range: "30d" }]);

  await server.moveClock(60_000);
  const month = await dataOf(owner.get<ComputedReport>(path));
  await dataOf(owner.get(`${path}?range=7d`));
  // Reading a snapshot must leave the shop's count of requests as it was. The three snapshots come
  // from the pinning, the 30d opening and the 7d opening.
  const reads = shop.asked.length;
  assert.deepEqual(await dataOf(owner.get(`${path}?at=${server.now()}&range=30d`)), { ...month, snapshot: true });
  assert.deepEqual([(await snapshotsOf(owner, path)).length, shop.asked.length], [3, reads]);
});

test("a report that was opened while its source failed leaves the day's snapshot to a later opening", async (t) => {
  const read = t.mock.fn(() => ({ sources: [sourceStatus("shop", true)], orders: ORDERS }));
  // The first read throws and later ones give the orders. The failed opening is answered without
  // figures and keeps no snapshot, so the single one is dated a minute later.
  read.mock.mockImplementationOnce(() => assert.fail("The shop is down."));
  const shop = defineFeature({ name: "test-orders", dashboard: { sources: ["shop"], read } });
  const server = await startTestServer(t, { features: [shop] });
  assert.doesNotMatch(JSON.stringify(await dataOf(server.owner.get(SALES))), ORDER_FIGURE);
  await server.moveClock(60_000);
  await dataOf(server.owner.get(SALES));
  assert.deepEqual(await snapshotsOf(server.owner, SALES), [{ at: server.now(), range: "30d" }]);
});

test("every packaged position with duties has a report", () => {
  const without = loadBundledPositions().filter(({ id }) => !DEFAULT_REPORTS.some(({ position }) => position === id));
  assert.deepEqual(
    without.map(({ id }) => id),
    ["assistant"],
  );
});

test("a day turns at six in the morning, and a week on Monday at six", () => {
  // Times before six still belong to the day or week before: 05:59 on a Monday goes back to the
  // previous Monday, and a Sunday evening to the Monday six days earlier.
  const cases = [
    ["daily", "2026-03-04T05:59+08:00", "2026-03-03T06:00+08:00"],
    ["daily", "2026-03-04T06:00+08:00", "2026-03-04T06:00+08:00"],
    ["weekly", "2026-03-08T23:00+08:00", "2026-03-02T06:00+08:00"],
    ["weekly", "2026-03-09T05:59+08:00", "2026-03-02T06:00+08:00"],
    ["weekly", "2026-03-09T06:01+08:00", "2026-03-09T06:00+08:00"],
  ] as const;
  // 480 is the offset in minutes, 8 × 60, to match the +08:00 of the rows.
  for (const [refresh, at, slot] of cases)
    assert.equal(lastSlot(refresh, at, 480), Date.parse(slot), `${refresh} ${at}`);
});
