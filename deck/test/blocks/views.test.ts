/*
 * Holds the tables of roles, views, blocks, tiles and queries together. Several tests go through
 * every packaged role, block or tile, so a new entry is checked without a new test, and one that
 * names a query of the wrong shape fails here. The others fix what a disconnected source, an
 * unknown name or an oversized selection gives.
 */
import assert from "node:assert/strict";
import { globSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import {
  allBlocks,
  assembleView,
  blocksForRole,
  computeBlock,
  computeTile,
  defaultTilesForRole,
  queryDef,
  runQuery,
  SHAPE_OF,
  sourcesOfRole,
  TILES,
  tileSpec,
  validatePayload,
  validateTileSelection,
} from "../../src/blocks/index.ts";
import { VIEW_BY_ROLE } from "../../src/blocks/views/views.ts";
import { context, order } from "./contexts.ts";

/**
 * Turns a path such as "dtc/store.yml" into the role id "dtc.store". Both kinds of slash are
 * accepted, because the separator depends on the platform.
 */
const PACKAGED_ROLES = globSync("*/*.yml", { cwd: join(import.meta.dirname, "../../../roles/bundled/roles") }).map(
  (path) => path.replace(/\.yml$/, "").replace(/[/\\]/, "."),
);

test("every packaged role has a view without repeats, and default tiles from that view's sources", () => {
  // Compared in both directions: a role without a view fails, and so does a view without a
  // packaged role.
  assert.deepEqual([...VIEW_BY_ROLE.keys()].sort(), PACKAGED_ROLES.toSorted());
  for (const role of PACKAGED_ROLES) {
    const ids = blocksForRole(role).map(({ id }) => id);
    assert.equal(new Set(ids).size, ids.length, role);
    const tiles = defaultTilesForRole(role);
    assert.ok(tiles.length > 0, role);
    // `validateTileSelection` throws for an unknown id or too many tiles, so the defaults have to
    // pass the same check as a user's choice.
    for (const id of validateTileSelection(tiles))
      assert.ok(sourcesOfRole(role).includes(queryDef(tileSpec(id).query).source), `${role}: ${id}`);
  }
});

test("every block and tile names a query that fits it, also where a source has no data", () => {
  // One day with spend, revenue and impressions gives the ads queries something to divide, so that
  // they too come back "ok".
  const day = { platform: "meta", date: "2026-03-14", spend: 1, revenue: 1, impressions: 1 } as const;
  const ctx = context({ ads: { campaigns: [], daily: [day] } });
  for (const range of ["yesterday", "last_7d"] as const) {
    for (const { id, query, component } of allBlocks()) {
      assert.equal(queryDef(query).returns, SHAPE_OF[component], id);
      assert.equal(computeBlock(id, ctx, range).status, "ok", id);
      // Without that day a block may lack data, but computing it must not throw.
      assert.doesNotThrow(() => computeBlock(id, context(), range), id);
    }
    for (const spec of TILES) assert.equal(computeTile(spec, ctx, range).status, "ok", spec.id);
  }
});

test("a source that is not connected gives no figure, whatever the context holds", () => {
  // There is an order to add up, yet the state of the source decides before the data is looked at.
  const ctx = context({ sources: [], orders: [order(1, 300)] });
  for (const block of allBlocks()) {
    // The strict comparison also shows that the result has no data member.
    assert.deepEqual(computeBlock(block.id, ctx, "last_7d"), { block, range: "last_7d", status: "not_connected" });
  }
  assert.deepEqual(computeTile(tileSpec("sales.total"), ctx, "last_7d"), {
    id: "sales.total",
    label: "销售额",
    format: "money",
    source: "shop",
    range: "last_7d",
    status: "not_connected",
    spark: [],
  });
});

test("a copy of a role has its base role's view, and an unknown role the shop's", () => {
  // The suffix "-custom-2" is dropped to find the base role. "constructor" again checks that an
  // inherited property isn't taken for a role.
  assert.deepEqual(blocksForRole("dtc.support-custom-2"), blocksForRole("dtc.support"));
  assert.deepEqual(blocksForRole("constructor"), blocksForRole("dtc.store"));
});

test("the blocks of a source form one section, under that source's state", () => {
  // Only two sources are passed in. The view's other sources still get sections, marked as
  // disconnected, and the empty labels are replaced by the known ones. The read level is kept for
  // "reviews" but dropped for the connected shop.
  const sections = assembleView("dtc.support", {
    sources: [
      { id: "shop", label: "", connected: true, via: "plenvaro" },
      { id: "reviews", label: "", connected: false, note: "接不上", via: "browser_readonly" },
    ],
  });
  // The blocks are taken out so that the states can be compared on their own.
  assert.deepEqual(
    sections.map(({ blocks: _, ...state }) => state),
    [
      { source: "approvals", label: "工作队列", connected: false },
      { source: "shop", label: "店铺后台", connected: true, report_url: "https://admin.shopify.com/" },
      { source: "tracking", label: "物流追踪", connected: false },
      { source: "csat", label: "满意度调查", connected: false },
      { source: "reviews", label: "评价应用", connected: false, note: "接不上", via: "browser_readonly" },
    ],
  );
  assert.equal(sections[0]?.blocks.at(-1)?.id, "records.timeline");
});

test("a tile shows the direction, and equal takings are flat", () => {
  // 0.1 + 0.2 is 0.30000000000000004 in floating point, a hair above 0.3, and must still read as
  // flat with a change of 0. Without orders the direction is flat as well, but the change is
  // undefined since there is nothing to compare with.
  const cases = [
    [[order(1, 300), order(8, 200)], "up", 50],
    [[order(1, 100), order(8, 200)], "down", -50],
    [[order(1, 0.1), order(2, 0.2), order(8, 0.3)], "flat", 0],
    [[], "flat", undefined],
  ] as const;
  for (const [orders, direction, change] of cases) {
    const tile = computeTile(tileSpec("sales.total"), context({ orders }), "last_7d");
    assert.ok(tile.status === "ok");
    assert.deepEqual([tile.direction, tile.delta_pct, tile.currency], [direction, change, "USD"]);
  }
});

test("a selection drops its repeats, but counts them against the limit", () => {
  assert.deepEqual(validateTileSelection(["ads.roas", "ads.ctr", "ads.roas"]), ["ads.roas", "ads.ctr"]);
  const six = TILES.slice(0, 6).map(({ id }) => id);
  // Exactly six is allowed; the limit is reached but not passed.
  assert.deepEqual(validateTileSelection(six), six);
  assert.throws(() => validateTileSelection([...six, "sales.total"]), {
    code: "TOO_MANY_TILES",
    message: "首页每个岗位最多 6 个数字块（收到 7 个）",
    details: { max: 6, got: 7 },
  });
});

test("what is unknown, or does not fit, is refused by name", () => {
  // A known tile pointed at a query that returns a table, to reach the check that a tile's query
  // gives a single value.
  const tableTile = { ...tileSpec("sales.total"), query: "orders.recent" };
  // "toString" and "constructor" exist on every plain object, so these names are refused only if
  // the lookup ignores inherited properties.
  const cases: [() => unknown, string, string][] = [
    [() => computeBlock("toString", context(), "last_7d"), "UNKNOWN_COMPONENT", "没有这个积木：toString"],
    [() => runQuery("nope", context(), "last_7d"), "UNKNOWN_QUERY", "没有这个查询：nope"],
    [() => validateTileSelection(["sales.total", "nope"]), "UNKNOWN_TILE", "没有这个数字块：nope"],
    [() => validatePayload("constructor", {}), "UNKNOWN_COMPONENT", "组件不在注册表里：constructor"],
    [
      () => validatePayload("stat", { value: 1, previous: 0 }),
      "PAYLOAD_INVALID",
      "payload 不满足 stat 的 payload_schema",
    ],
    [() => validatePayload("timeline", null), "PAYLOAD_INVALID", "payload 不满足 timeline 的 payload_schema"],
    [
      () => computeTile(tableTile, context(), "last_7d"),
      "PAYLOAD_INVALID",
      "数字块 sales.total 的查询不是标量：orders.recent",
    ],
  ];
  // The message is compared in full, so rewording one means changing it here too.
  for (const [call, code, message] of cases) assert.throws(call, { name: "DeckError", code, message });
});
