/*
 * Checks the functions that read model ids, map thinking efforts and look up prices, with no
 * server started. Ids are split into series, version and date, on which the choice of the latest
 * models rests. The refresh test feeds the document from a good refresh into a failed one, so the
 * order of those two calls matters.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { PRICE_CATALOG, type VendorRefresh } from "@plenvaro/model-gateway";
import { latestGeneration, latestPerSeries, seriesOf } from "../../src/models/catalogue/series.ts";
import { thinkingOptionsFromLevels, thinkingOptionsOf } from "../../src/models/catalogue/thinking.ts";
import { officialPriceCny, priceCatalogView, withRefreshedPrices } from "../../src/models/prices/price-catalogue.ts";
import { priceHit } from "../../src/models/prices/source-prices.ts";
import { SETTINGS_FORM } from "../../src/models/settings/settings-document.ts";

const OPENAI = "https://api.openai.com/v1";

test("a model's id is read as name, version and date", () => {
  // Each row gives the id, then the expected key, version and date. A later number stays in the
  // key, as in llama-chat-2; a missing date is 0; 0125 is read as the number 125; an id with no
  // name is its own key.
  const cases = [
    ["GPT-4.1-2025-04-14", "gpt", [4, 1], 20250414],
    ["claude-sonnet-4-5-20250929", "claude-sonnet", [4, 5], 20250929],
    ["qwen2.5-max-0125", "qwen-max", [2, 5], 125],
    ["llama-3-chat-2", "llama-chat-2", [3], 0],
    ["kimi-20250101", "kimi", [], 20250101],
    ["4.1-20250101", "4.1-20250101", [4, 1], 20250101],
  ] as const;
  for (const [id, key, version, date] of cases) assert.deepEqual(seriesOf(id), { key, version, date }, id);
});

test("the latest of each series, and of those the latest generation", () => {
  const ids = ["gpt-4-turbo", "gpt-5.9", "glm-4-0520", "gpt-5.10", "glm-4-0920", "gpt-5-mini", "gpt-image"];
  // Version parts compare as numbers, so 5.10 beats 5.9, and equal versions go by date, 0920 over
  // 0520. gpt-4-turbo is the latest of its own series but drops out below, because gpt has reached
  // generation 5.
  assert.deepEqual(latestPerSeries(ids), ["gpt-4-turbo", "gpt-5.10", "glm-4-0920", "gpt-5-mini", "gpt-image"]);
  assert.deepEqual(latestGeneration(ids), ["gpt-5.10", "glm-4-0920", "gpt-5-mini", "gpt-image"]);
});

test("thinking levels come from the efforts that a model declares", () => {
  // In the third row the default, high, takes the standard level and leaves xhigh for deep. A lone
  // effort gives no options, and neither does a default missing from the given levels, as in the
  // last row.
  const cases = [
    [thinkingOptionsOf(["off", "high"], "off"), "standard:high → off"],
    [thinkingOptionsOf(["low", "medium", "high"]), "fast:low standard:medium deep:high → medium"],
    [thinkingOptionsOf(["low", "medium", "high", "xhigh"], "high"), "fast:low standard:high deep:xhigh → high"],
    [thinkingOptionsOf(["medium"]), undefined],
    [thinkingOptionsFromLevels({ fast: "low", deep: "max" }), "fast:low deep:max → low"],
    [thinkingOptionsFromLevels({ fast: "low", deep: "max" }, "high"), undefined],
  ] as const;
  for (const [found, expected] of cases) {
    const levels = found?.options.map(({ level, effort }) => `${level}:${effort}`).join(" ");
    assert.equal(found && `${levels} → ${found.default}`, expected);
  }
});

test("a list price is converted, and a vendor that sells a quota has none", () => {
  // A list price of 2.5 at a rate of 2 gives 5; without a rate the 2.5 comes back unchanged.
  assert.equal(officialPriceCny("GPT-4o", { fx: { USD: 2 } })?.in, 5);
  assert.equal(officialPriceCny("gpt-4o", { fx: {} })?.in, 2.5);
  const vendors = PRICE_CATALOG.vendors.map((vendor) => ({ ...vendor, billing: "quota" as const }));
  assert.equal(officialPriceCny("gpt-4o", { catalog: { vendors }, fx: {} }), undefined);
});

test("refreshed prices reach the sources that follow the catalogue, and outlast a failed refresh", () => {
  const source = { kind: "openai_compatible", label: "", base_url: OPENAI, model: "gpt-4o", price_in: 2.5 };
  const providers = [
    { ...source, id: "follows", price_source: "catalog" },
    { ...source, id: "typed", price_source: "manual" },
  ];
  const price = { in: 1, out: 2, cached: 0.5 };
  const read: VendorRefresh = {
    vendor_id: "openai",
    vendor_label: "",
    currency: "USD",
    source_url: "",
    ok: true,
    models: 2,
    prices: { "gpt-4o": price, "gpt-9": price },
  };
  const first = withRefreshedPrices(SETTINGS_FORM.parse({ version: 1, providers }), [read], "2026-03-02T00:00:00Z");
  assert.deepEqual(
    [first.updated_providers, first.document.providers.map(({ price_in }) => price_in)],
    [["follows"], [1, 2.5]],
  );

  const failed = { ...read, ok: false, models: 0, prices: {}, reason: "down" };
  const { pricing } = withRefreshedPrices(first.document, [failed], "2026-03-09T00:00:00Z").document;
  assert.equal(priceHit(OPENAI, "GPT-4o", pricing)?.in, 1);
  // A host that merely ends in the known one doesn't match, nor does a name that plain objects
  // inherit.
  assert.deepEqual(
    [priceHit("https://notapi.openai.com", "gpt-4o", pricing), priceHit(OPENAI, "constructor", pricing)],
    [undefined, undefined],
  );
  // The model learned from the good refresh is still listed, beside the reason of the failed one.
  const view = priceCatalogView(pricing).vendors.find(({ id }) => id === "openai");
  assert.deepEqual([view?.models.at(-1)?.model, view?.last_refresh?.reason], ["gpt-9", "down"]);
});
