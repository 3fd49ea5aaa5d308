/*
 * Follows the list of data sources from a brand's service connections to the states that the deck
 * shows. The list is first built from connections, then given read levels by `withReadVia`, or
 * merged with live connections by `mergeDataSources`. The order of the list is compared as well.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  dataSourcesFromConnections,
  type DataSourceStatus,
  emptyDataSource,
  mergeDataSources,
  withReadVia,
} from "../../src/blocks/index.ts";

const connectedIn = (sources: DataSourceStatus[]) => sources.filter(({ connected }) => connected).map(({ id }) => id);

test("only active connections switch their sources on, and only those link to a report", () => {
  // A connection without a status counts as active, an expired one doesn't. Meta's switches on
  // both "ads" and "ads_meta", and approvals need no connection. "constructor" is a name that
  // plain objects inherit, so a careless lookup would find something for it.
  const sources = dataSourcesFromConnections([
    { service: "shopify" },
    { service: "meta_ads", status: "active" },
    { service: "ga4", status: "expired" },
    { service: "constructor" },
  ]);
  assert.deepEqual(connectedIn(sources), ["shop", "approvals", "ads", "ads_meta"]);
  assert.deepEqual(
    sources.filter(({ report_url }) => report_url).map(({ id }) => id),
    ["shop", "ads_meta"],
  );
});

test("an unsupported storefront stays disconnected, and says why", () => {
  assert.deepEqual(
    dataSourcesFromConnections([{ service: "shopify" }], { sources: ["shop"], storefrontNote: "读不了" }),
    [{ id: "shop", label: "店铺后台", connected: false, note: "读不了" }],
  );
});

test("read levels go to sources that are not connected, listed or not", () => {
  const base = dataSourcesFromConnections([], { sources: ["approvals", "gsc"] });
  // "approvals" is connected and gets no `via`, "gsc" is in the list and disconnected, and
  // "social" is missing from the list and gets appended.
  const sources = withReadVia(base, { social: "browser_readonly", approvals: "plenvaro", gsc: "plenvaro" });
  assert.deepEqual(
    sources.map(({ id, via }) => [id, via]),
    [
      ["approvals", undefined],
      ["gsc", "plenvaro"],
      ["social", "browser_readonly"],
    ],
  );
});

test("a new brand has only its cards, until live connections switch sources on", () => {
  const base = emptyDataSource().sources();
  assert.deepEqual(connectedIn(base), ["approvals"]);
  assert.deepEqual(
    base.filter(({ note }) => note).map(({ id }) => id),
    ["reviews"],
  );
  // The live shop connection must change the first entry only. "kol" stands for a source that the
  // base list lacks: it keeps its state and stays at the end.
  const merged = mergeDataSources([...base, { id: "kol", label: "红人库", connected: true }], [{ service: "shopify" }]);
  assert.deepEqual(connectedIn(merged), ["shop", "approvals", "kol"]);
  assert.ok(merged[0]?.report_url);
  // The entries between the shop and "kol" come through the merge unchanged.
  assert.deepEqual(merged.slice(1, -1), base.slice(1));
});
