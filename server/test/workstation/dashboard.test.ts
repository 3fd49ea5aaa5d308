/*
 * Checks what a person's desk shows: tiles, views, summary and data map. Most checks go through
 * the HTTP routes, and some call the workstation module of the running server, where a test needs
 * to choose the sources or the range of days. startDesk gives a server with a connected shop and a
 * holder of the support position, and the tests add people, brands or features to compare with
 * them. `server.reports` shows which failures were reported, and `asked` whether the shop was
 * queried.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { DeskSummary, HomeTiles, TailoredOntology } from "@plenvaro/api";
import { sourcesOfRole, type ComputedBlock, type ViewSection } from "@plenvaro/deck/blocks";
import { loadBundledPositions } from "@plenvaro/roles";
import { defineFeature } from "../../src/assembly/feature.ts";
import { dataOf, givePosition, startTestServer, type Person } from "../../src/testing/index.ts";
import { workstation } from "../../src/workstation/feature.ts";
import { DAY_MS, decide } from "../cards/card-kit.ts";
import { atDesk, deskPath, startDesk } from "./desk-kit.ts";

/**
 * Undefined where the desk has no such tile, as for a position that may not read the shop.
 */
async function salesTile(person: Person) {
  return (await atDesk<HomeTiles>(person, "tiles")).tiles.find(({ id }) => id === "sales.total");
}

test("the sales tile compares the last seven days with the seven before, and is no zero without a shop", async (t) => {
  const { server } = await startDesk(t);
  // From 200 to 300 is a rise of 100, which is 50 percent of the earlier 200.
  assert.partialDeepStrictEqual(await salesTile(server.owner), {
    status: "ok",
    value: 300,
    previous: 200,
    direction: "up",
    delta_pct: 50,
  });
  const yesterday = await atDesk<ComputedBlock>(server.owner, "blocks/sales.total?range=yesterday");
  assert.partialDeepStrictEqual(yesterday, { payload: { value: 180, currency: "USD" } });

  const unconnected = await salesTile((await startTestServer(t)).owner);
  // The tile must be there but have no `value` key at all, so that a missing shop can't be read as
  // sales of zero. A missing tile would give undefined here, not false.
  assert.deepEqual([unconnected?.status, unconnected && "value" in unconnected], ["not_connected", false]);
});

test("a selection of tiles is refused as a whole, is one position's own, and outlasts a restart", async (t) => {
  const { server, support } = await startDesk(t);
  const select = (...tile_ids: string[]) => support.put(deskPath(support, "tiles"), { tile_ids });
  const selectionOf = async (person: Person) => (await atDesk<HomeTiles>(person, "tiles")).selection;
  // Kept for comparison, to show that support's choice doesn't spill over into the owner's.
  const ownersBefore = await selectionOf(server.owner);

  // The repeated tile is dropped and its first place kept, which leaves orders.count and
  // sales.total.
  await dataOf(select("orders.count", "sales.total", "orders.count"));
  // One unknown tile refuses the valid one beside it too.
  assert.equal((await select("sales.total", "nothing")).error?.code, "invalid_input");
  // Seven copies would shrink to a single tile, yet they are refused, so the entries are counted
  // before duplicates go.
  assert.equal((await select(...Array<string>(7).fill("sales.total"))).error?.code, "invalid_input");
  assert.equal((await select("ads.spend")).error?.message, "无权读这个数据源：ads");
  await server.restart();
  // The choice made first is still there, untouched by the three refusals and read after the
  // restart.
  assert.deepEqual(await selectionOf(support), ["orders.count", "sales.total"]);
  assert.deepEqual(await selectionOf(server.owner), ownersBefore);
});

test("a position that may not read the shop gets none of it, and the shop is never asked", async (t) => {
  const { server, asked } = await startDesk(t);
  // The role reads orders only within its ranges, and this holder has none.
  const clerk = await server.addPerson({ role_id: "dtc.store" });
  // The finished block and the bare query refuse alike, and the details name the range that the
  // role is held to.
  for (const path of ["blocks/sales.total", "queries/sales.total"]) {
    assert.partialDeepStrictEqual((await clerk.get(deskPath(clerk, path))).error, {
      code: "forbidden",
      message: "无权读这个数据源：shop",
      details: { source: "shop", domain: "order", range: "assigned" },
    });
  }
  const { sections } = await atDesk<{ sections: ViewSection[] }>(clerk, "view");
  const summary = await atDesk<DeskSummary>(clerk, "summary");
  // `every` is true for an empty list, so the length is checked as well: the clerk still has a
  // view, only without the shop.
  assert.ok(sections.length > 0 && sections.every(({ source }) => source !== "shop"));
  // The summary counts just the blocks that the clerk's own view shows.
  assert.equal(summary.counts.blocks, sections.flatMap(({ blocks }) => blocks).length);
  assert.equal(await salesTile(clerk), undefined);

  const module = await server.inside.brands.forWorkspace(clerk.workspace_id).use(workstation);
  // Naming the shop outright doesn't get round the position's rights: it is left out of the
  // sources without an error.
  const context = await module.queryContext(module.positionOf(clerk, clerk.assignment_id), { sources: ["shop"] });
  // `asked` has been filling since the desk was started, so its being empty covers the routes
  // above as well as this call.
  assert.deepEqual([context.orders, context.sources, asked], [undefined, [], []]);
});

test("a feature is asked only for a view that uses it, and its failure leaves the rest of the desk standing", async (t) => {
  const ads = defineFeature({
    name: "test-ads",
    dashboard: { sources: ["ads"], read: () => Promise.reject(new Error("The platform is down.")) },
  });
  const { server, support } = await startDesk(t, [ads]);
  // Support's view has no use for ads, so the failing read isn't called and there is nothing to
  // report.
  await atDesk(support, "view");
  assert.equal(server.reports.length, 0);

  const { sections } = await atDesk<{ sections: ViewSection[] }>(server.owner, "view");
  const bySource = new Map(sections.map((section) => [section.source, section]));
  assert.deepEqual([bySource.get("shop")?.connected, bySource.get("ads")?.connected], [true, false]);
  // The failed source keeps its section, with a note in place of data, while the shop's section is
  // connected as usual.
  assert.match(bySource.get("ads")?.note ?? "", /没读到/);
  assert.equal(server.reports.length, 1);
});

test(
  "a feature that never answers is told to stop, and the desk answers without it",
  { timeout: 20_000 },
  async (t) => {
    const signals: AbortSignal[] = [];
    const hanging = defineFeature({
      name: "test-ads",
      dashboard: {
        sources: ["ads"],
        timeout_ms: 1,
        // The promise never settles. It only keeps the signal, so that the test can see whether
        // the server gave the read up after its timeout of 1 ms.
        read: (_module, { signal }) => new Promise(() => signals.push(signal)),
      },
    });
    const { server } = await startDesk(t, [hanging]);
    const { tiles } = await atDesk<HomeTiles>(server.owner, "tiles");
    const statusOf = (tile_id: string) => tiles.find(({ id }) => id === tile_id)?.status;
    // The source that hangs shows as not connected, and the sales tile has its value all the same.
    assert.deepEqual([statusOf("sales.total"), statusOf("ads.spend")], ["ok", "not_connected"]);
    assert.ok(signals.every(({ aborted }) => aborted));
    assert.equal(server.reports.length, 1);
  },
);

test("the holder of a packaged position may read every source of their own views", async (t) => {
  const server = await startTestServer(t);
  const module = await server.inside.brands.forWorkspace(server.owner.workspace_id).use(workstation);
  const person = await server.addPerson();
  // One person collects every packaged position but the owner's, which `server.owner` holds. The
  // two lists are joined below.
  for (const { id } of loadBundledPositions().filter(({ id }) => id !== "owner"))
    await givePosition(server, person, id);
  // Each gap is written as role and source, so a failing comparison names what can't be read.
  const unreadable = [...module.positions(person), ...module.positions(server.owner)].flatMap(
    ({ position_id, role_id }) =>
      sourcesOfRole(role_id).flatMap((source) => (module.mayRead(position_id, source) ? [] : `${role_id}: ${source}`)),
  );
  assert.deepEqual(unreadable, []);
});

test("a position's records count what it proposed, whoever decided it, for as long as the range reaches", async (t) => {
  const { server, support, change } = await startDesk(t);
  const records = async (person: Person) => (await atDesk<DeskSummary>(person, "summary")).counts.records;
  const colleague = await givePosition(server, await server.addPerson(), "customer-care");
  // Proposed by the support position but addressed to the owner, who rejects it. So proposer and
  // decider differ, and the outcome is no approval.
  await dataOf(decide(server.owner, await change("tag_change", {}, server.owner), { action: "reject" }));
  await server.advance(1_000);
  // The colleague holds the same kind of position but proposed nothing, so records go by
  // assignment and not by role.
  assert.deepEqual([await records(support), await records(colleague)], [1, 0]);

  const module = await server.inside.brands.forWorkspace(support.workspace_id).use(workstation);
  await server.advance(16 * DAY_MS);
  const position = module.positionOf(support, support.assignment_id);
  // After sixteen days the card has dropped out of the default range, but a range of 30 days still
  // reaches it.
  assert.equal((await module.queryContext(position)).approvals.length, 0);
  assert.equal((await module.queryContext(position, { days: 30 })).approvals.length, 1);
});

test("a data map shows what an assignment can query and do, to its holder and to the owner", async (t) => {
  const { server, support } = await startDesk(t);
  const member = await server.addPerson();
  const path = deskPath(support, "ontology");

  const map = await atDesk<TailoredOntology>(support, "ontology");
  assert.partialDeepStrictEqual(
    map.objects.find(({ id }) => id === "order"),
    { source: "店铺后台", tools: ["get_order"] },
  );
  // Comparing with false also demands that fact_card is in the map, since a missing object would
  // give undefined.
  assert.equal(map.objects.find(({ id }) => id === "fact_card")?.tools.includes("tidy_knowledge"), false);
  assert.ok(map.actions.some(({ id }) => id === "stage_refund"));
  const members = await atDesk<TailoredOntology>(member, "ontology");
  // Somebody added without a role can query fact_card alone and has no actions.
  assert.deepEqual([members.objects.map(({ id }) => id), members.actions], [["fact_card"], []]);

  // The same path is read by three others: the owner gets an equal map, a member is forbidden, and
  // another brand is told that the assignment doesn't exist.
  assert.deepEqual((await server.owner.get(path)).data, map);
  assert.equal((await member.get(path)).status, 403);
  assert.equal((await (await server.addBrand()).get(path)).error?.message, `分配不存在：${support.assignment_id}`);
});
