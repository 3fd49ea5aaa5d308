/*
 * Checks how a brand's target markets are taken from its shop or from the intake, and when they
 * may correct what is already there. Reading turns the shop's answers into country codes or a
 * reason for failure, reconciling compares those codes with the current markets and writes a note,
 * and the last test follows a correction through to the owner's notice. A stub stands in for the
 * shop, so the first and last tests choose which of the two reads succeed.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { onboarding } from "../../src/onboarding/feature.ts";
import { marketsFromIntake } from "../../src/onboarding/store-markets/from-intake.ts";
import { reconcileStoreMarkets } from "../../src/onboarding/store-markets/reconcile.ts";
import { readStoreMarkets, storeReader, type OpenStoreReader } from "../../src/onboarding/store-markets/store-read.ts";
import { START_TIME as at } from "../../src/testing/index.ts";
import { startOnboarding } from "./onboarding-kit.ts";

const DAY_MS = 24 * 60 * 60 * 1000;

/** A read without an answer lacks its permission. */
function shop(markets?: unknown, zones?: unknown): OpenStoreReader {
  return async (_names, { scopes }) => ({
    usable: true,
    async read(name) {
      // The test is for a missing answer, not an empty one. An empty array is truthy in
      // JavaScript, so shop([]) is a shop that answered with no markets, while shop() refuses both
      // reads.
      const data = name === "ws_read_markets" ? markets : zones;
      return data ? { ok: true, data } : { ok: false, reason: "没权限", kind: "auth", scope: scopes[name]?.[0] };
    },
  });
}

const market = (...codes: string[]) => ({ regions: { nodes: codes.map((code) => ({ code })) } });

test("a shop's markets are read first, then its shipping zones", async () => {
  // Countries can sit in a market's conditions while its own regions are empty, so both places
  // have to be read. In the first row this gives DE next to US, and JP is left out because that
  // market is switched off.
  const conditional = { regions: [], conditions: { regionsCondition: market("DE") } };
  // A zone for the rest of the world names no single country, so AU must not come out of it. The
  // "*" in the plain list below is skipped for the same reason.
  const countries = [{ code: { countryCode: "CA" } }, { code: { restOfWorld: true, countryCode: "AU" } }];
  const group = { locationGroupZones: { edges: [{ node: { zone: { countries } } }] } };
  const profiles = { deliveryProfiles: { nodes: [{ profileLocationGroups: [group] }] } };
  const plain = { shipping_zones: [{ countries: [{ code: "*" }, { code: "fr" }] }] };
  // Zones are used when the markets give no code, be it from a draft market or a refused read.
  // "empty" needs both reads to have answered; if the zones were refused, the outcome is
  // "unreadable" with the scope to ask for. When both are refused the reasons are joined, and the
  // scope is that of the markets.
  for (const [open, expected] of [
    [
      shop({ markets: { nodes: [market("US"), conditional, { ...market("JP"), enabled: false }] } }),
      { kind: "read", codes: ["US", "DE"], from: "markets" },
    ],
    [shop([{ ...market("US"), status: "DRAFT" }], profiles), { kind: "read", codes: ["CA"], from: "shipping_zones" }],
    [shop(undefined, plain), { kind: "read", codes: ["FR"], from: "shipping_zones" }],
    [shop([], []), { kind: "empty" }],
    [shop([]), { kind: "unreadable", reason: "配送区域：没权限", cause: "auth", scope: "read_shipping" }],
    [shop(), { kind: "unreadable", reason: "市场：没权限；配送区域：没权限", cause: "auth", scope: "read_markets" }],
  ] as const) {
    assert.deepEqual(await readStoreMarkets(open), expected);
  }
  // The reader keeps the same difference: an empty answer stays an empty list, and a refused read
  // becomes undefined.
  const read = await storeReader(shop([]), ["ws_read_markets", "ws_read_shipping_zones"]);
  assert.deepEqual([await read?.("ws_read_markets"), await read?.("ws_read_shipping_zones")], [[], undefined]);
});

test("the shop corrects found markets, but not a person's and not with the whole world", () => {
  const letters = Array.from("ABCDEFGHIJKLMNOPQRSTUVWXYZ");
  // Each letter paired with each letter makes 26 × 26 = 676 codes, which takes in any two-letter
  // country code. A shop that ships everywhere says nothing about its target markets, so no
  // correction may follow.
  const world = letters.flatMap((first) => letters.map((second) => first + second));
  // The note tells a first setting from a correction: US and DE against US and FR gives DE added
  // and FR removed. Undefined means there is nothing to apply, which holds for the same countries
  // in another order, for a person's own markets and for an empty shop list.
  for (const [input, note] of [
    [{ store: ["us", "de"] }, "按店铺后台的配送区域设成了 美国、德国"],
    [{ store: ["US", "DE"], current: ["US", "FR"] }, "按店铺后台的配送区域校正：加上了 德国，去掉了 法国"],
    [{ store: ["US", "DE"], current: ["DE", "US"] }, undefined],
    [{ store: ["US"], source: { from: "human", at } }, undefined],
    [{ store: [], current: ["US"] }, undefined],
    [{ store: world }, undefined],
  ] as const) {
    assert.equal(reconcileStoreMarkets({ ...input, from: "shipping_zones", at })?.source.note, note);
  }
});

test("the intake's markets are a person's, Amazon's or the site's", () => {
  const host = { url: "https://a.example", locator: "url:host" };
  // An emptied cell counts as a person's answer if it was edited, and otherwise gives no source.
  // When the host is the only evidence the markets are put down to Amazon; one more kind of
  // evidence, here hreflang, makes them the site's.
  for (const [cell, from] of [
    [undefined, undefined],
    [{ value: [], evidence: [host] }, undefined],
    [{ value: [], evidence: [], edited: true }, "human"],
    [{ value: ["US"], evidence: [host] }, "amazon"],
    [{ value: ["US"], evidence: [host, { ...host, locator: "hreflang" }] }, "site"],
  ] satisfies [Parameters<typeof marketsFromIntake>[0], string | undefined][]) {
    assert.equal(marketsFromIntake(cell, at).markets_source?.from, from);
  }
});

test("the owner is told of a correction for a week, while it still holds", async (t) => {
  const { server, owner, brand, profile } = await startOnboarding(t);
  // The source has to be a found one, because markets set by a person would not be corrected and
  // applied would be missing.
  profile().saveForm({ markets: ["US"], markets_source: { from: "site", at } });
  const module = await brand().use(onboarding);
  const { applied } = await module.correctMarketsFromStore(shop([market("US", "DE")]));
  assert.ok(applied);
  const { markets, source } = applied;
  assert.deepEqual([profile().brandProfile().markets, profile().brandProfile().markets_source], [["US", "DE"], source]);
  // The notice repeats the time of the correction, which ties it to the source now stored in the
  // profile. It is added before the restart to show that notices are kept.
  module.marketsNotices.push({
    id: "mkt_notice_1",
    note: source.note,
    markets,
    at,
    owner: owner.person_id,
    position_id: "",
  });

  await server.restart();
  const { marketsNotices } = await brand().use(onboarding);
  const titles = (...asked: Parameters<typeof marketsNotices.alerts>) =>
    marketsNotices.alerts(...asked).map(({ title }) => title);
  assert.deepEqual(titles(owner.person_id, source), ["目标市场按店铺后台改了：加上了 德国"]);
  assert.partialDeepStrictEqual(marketsNotices.alerts(owner.person_id, source), [
    { layout: "notice", available_actions: ["approve", "reject"], action_labels: { approve: "去处理" } },
  ]);
  // The notice goes to its owner alone and ends once the markets have another source. That is
  // tried with a person's source and with the same source at a later time, which stands for a
  // newer correction.
  assert.deepEqual(titles("somebody else", source), []);
  assert.deepEqual(titles(owner.person_id, { from: "human", at }), []);
  assert.deepEqual(titles(owner.person_id, { ...source, at: "2026-03-03T00:00:00.000Z" }), []);
  // Seven days are 7 × 86,400,000 = 604,800,000 ms, and by then the notice is gone although the
  // correction itself still stands.
  await server.moveClock(7 * DAY_MS);
  assert.deepEqual(titles(owner.person_id, source), []);
});
