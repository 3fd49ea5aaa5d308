/*
 * Checks how the onboarding form, facts found by other means and model suggestions end up in a
 * brand's profile and in the facts of its company. Most steps go in through the form route or
 * straight through the profile object, and are then read back through its views and through the
 * logged events. Brand facts belong to one brand, while the postal address and the legal name
 * belong to the company that the workspace's brands share. The tests on selling fields and on
 * older profiles work on plain functions and on the store itself.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { profile as profileFeature } from "../../src/onboarding/profile/feature.ts";
import { createProfileStore, PROFILES_FILE, PROFILES_MIGRATIONS } from "../../src/onboarding/profile/profile-store.ts";
import { brandSellsLabel, nextSells } from "../../src/onboarding/profile/sells.ts";
import type { ProfileFormView } from "../../src/onboarding/profile-form.ts";
import { settleProfiles } from "../../src/onboarding/settlements.ts";
import { openStore } from "@plenvaro/core";
import { addModelSource, dataOf, givePosition, START_TIME } from "../../src/testing/index.ts";
import { FORM, startOnboarding } from "./onboarding-kit.ts";

const ADDRESS = "广东省深圳市南山区科技路 1 号";

test("the form saves a brand's own profile and its company's address, and keeps what it doesn't name", async (t) => {
  const { server, owner, save, brand, profile } = await startOnboarding(t);
  const second = await server.addBrand();
  // Several values go in untidy to show what saving does to them. The markets "uk", "US", "gb"
  // become GB and US: codes are put in capitals, "uk" counts as GB, and the repeat is dropped with
  // the first place kept. The French language entry goes because FR is not among those markets.
  await save({
    brand_name: "Lumo",
    legal_name: "灯火有限公司",
    domain: "lumo.example",
    postal_address: ` ${ADDRESS}\n`,
    vertical: "digital",
    digital_kind: "app",
    storefront_platform: "shopify",
    shopify_domain: " Lumo.MyShopify.com ",
    markets: ["uk", "US", "gb"],
    market_languages: { us: "es", FR: "fr" },
    one_liner: "Lamps",
    currency: "eur",
    category: "lighting",
  });
  // Null clears the category, and the fields left out of this second save must survive it. The
  // restart that follows makes the later reads depend on what was stored, not on memory.
  await save({ category: null, support_email: "help@lumo.example" });
  await server.restart();

  const form = await dataOf(owner.get<ProfileFormView>(FORM));
  assert.deepEqual(
    [form.brand_name, form.shopify_domain, form.sells?.zh],
    ["Lumo", "lumo.myshopify.com", "虚拟产品与服务 · 手机应用"],
  );
  assert.deepEqual(form.profile, {
    vertical: "digital",
    digital_kind: "app",
    storefront_platform: "shopify",
    markets: ["GB", "US"],
    markets_source: { from: "human", at: START_TIME },
    market_languages: { US: "es" },
    postal_address: ADDRESS,
    one_liner: "Lamps",
    support_email: "help@lumo.example",
    currency: "EUR",
  });
  // The second brand never saved anything, yet it shows the address, because that one is kept for
  // the company. The rest of the first brand's answers must not leak into it.
  assert.deepEqual((await dataOf(second.get<ProfileFormView>(FORM))).profile, { postal_address: ADDRESS });
  assert.deepEqual(profile().companyFacts(), {
    legal_name: "灯火有限公司",
    postal_address: ADDRESS,
    support_email: "help@lumo.example",
    website: "lumo.example",
    country: "CN",
  });
  // Events say that something changed without carrying the address or the support mailbox, so
  // neither may turn up anywhere in the brand's log.
  assert.doesNotMatch(JSON.stringify(brand().events.read({})), /科技路|help@/);

  // An empty string clears the address, and as it is shared, clearing it from the second brand
  // removes it for the first one too.
  await dataOf(second.patch(FORM, { postal_address: "" }));
  assert.equal(profile().companyFacts().postal_address, undefined);
});

test("a form with one refused field saves none, and only an owner saves", async (t) => {
  const { server, owner, profile } = await startOnboarding(t);
  const colleague = await server.addPerson();
  const brandOwner = await server.addPerson({ role_id: "common.owner" });
  // Each row is laid over two good fields, one_liner and postal_address. If saving went field by
  // field, the good ones would stay behind and the empty profile expected after the loop would not
  // hold. The colleague's row adds nothing, so that refusal comes from the person and not from the
  // input.
  for (const [person, fields, code] of [
    [owner, { vertical: "constructor" }, "invalid_input"],
    [owner, { markets: ["US", "ZZ"] }, "invalid_input"],
    [owner, { shopify_domain: "-a.myshopify.com" }, "invalid_input"],
    [owner, { shopify_domain: "a.myshopify.com.evil.example" }, "invalid_input"],
    [owner, { storefront_platform: "nope" }, "invalid_input"],
    [owner, { website: "javascript:alert(1)" }, "invalid_input"],
    [owner, { domain: "not a domain" }, "invalid_input"],
    [colleague, {}, "forbidden"],
    [brandOwner, { legal_name: "Mine now" }, "forbidden"],
  ] as const) {
    const { error } = await person.patch(FORM, { one_liner: "Lamps", postal_address: ADDRESS, ...fields });
    assert.equal(error?.code, code, JSON.stringify(fields));
  }
  assert.deepEqual(profile().brandProfile(), {});
  // The brand's own owner was refused a new legal name above, but may save brand fields while the
  // legal name goes back as it stands. A form that returns what it was given must therefore not
  // count as a change to the company.
  await dataOf(brandOwner.patch(FORM, { legal_name: profile().companyProfile()?.legal_name, one_liner: "Lamps" }));
});

test("a person's markets are never replaced, and sending the found ones back doesn't make them a person's", async (t) => {
  const { save, profile, logged } = await startOnboarding(t);
  const site = { from: "site", at: START_TIME } as const;
  // Before the brand has a profile, found markets and facts are turned down and the calls return
  // false. The storefront platform set next is accepted, and from then on setMarkets returns true.
  assert.deepEqual([profile().setMarkets(["US"], site), profile().setBrandFacts({ currency: "USD" })], [false, false]);
  assert.equal(profile().setStorefrontPlatform("Shopify", "inferred"), true);
  // "??" is no country, so no markets are stored, but the source is. That records that the site
  // was looked at, and it is logged with an empty list.
  assert.equal(profile().setMarkets(["??"], site), true);
  assert.deepEqual(profile().brandProfile(), { storefront_platform: "shopify", markets_source: site });
  profile().setMarkets(["us", "de"], site);
  // Sending US and DE back unchanged keeps the source "site". Dropping DE in the next save is a
  // real choice, so the source becomes "human", and from there neither setMarkets nor saveForm
  // with a found source can replace the list.
  assert.equal((await save({ markets: ["US", "DE"] })).profile.markets_source?.from, "site");
  await save({ markets: ["US"] });
  assert.equal(profile().setMarkets(["FR"], { from: "store", at: START_TIME }), false);
  profile().saveForm({ markets: ["FR"], markets_source: site });
  assert.deepEqual(profile().brandProfile().markets, ["US"]);
  // Three entries match the three changes that took effect. The refused attempts and the unchanged
  // list leave no event behind.
  assert.deepEqual(logged("workspace.markets_set"), [
    { markets: [], from: "site" },
    { markets: ["US", "DE"], from: "site" },
    { markets: ["US"], from: "human" },
  ]);
});

test("a suggested fact stays unconfirmed until it is given again, and the views show it", async (t) => {
  const { server, owner, save, profile } = await startOnboarding(t);
  await save({ storefront_platform: "shopify" });
  const keywords = { brand: ["lumo"], category: ["lamp"], scenario: ["desk"] };
  const competitors = [{ name: "Glow", reason: "same price" }];
  // ai_suggested names the facts that nobody has confirmed yet. When the form gives positioning
  // again, it leaves that list, while competitors stays on it and is shown as unconfirmed.
  profile().setBrandFacts({
    keywords,
    competitors,
    positioning: "cheap",
    ai_suggested: ["positioning", "competitors"],
  });
  await save({ positioning: "fair" });
  assert.deepEqual(profile().profileView(), {
    positioning: "fair",
    keywords,
    competitors: ["Glow"],
    unconfirmed: ["competitors"],
  });
  // The connected services are replaced by a fixed list that repeats the storefront platform. The
  // expected channels put the platform first and name it once, so ["mail", "shopify"] turns into
  // ["shopify", "mail"].
  server.inside.shared(profileFeature).connectedServices = () => ["mail", "shopify"];
  assert.deepEqual(profile().marketContext(), {
    workspace_id: owner.workspace_id,
    positioning: "fair",
    storefront_platform: "shopify",
    sales_channels: ["shopify", "mail"],
    keywords: ["lumo", "lamp", "desk"],
  });
});

test("what a brand sells follows the form, then the former field, then what was there", () => {
  const app = { vertical: "digital", digital_kind: "app" };
  // Each row holds what was stored, what comes in and what must result. An emptied offering keeps
  // the vertical and drops the kind, "saas" is translated to digital software, and a vertical in
  // the same input wins over the offering. When the vertical itself changes, the old kind is not
  // carried along, even where it would fit the new one.
  for (const [previous, input, expected] of [
    [undefined, { offering: "unknown" }, {}],
    [app, {}, app],
    [app, { offering: "" }, { vertical: "digital" }],
    [app, { offering: "saas" }, { vertical: "digital", digital_kind: "software" }],
    [app, { offering: "saas", vertical: "goods" }, { vertical: "goods" }],
    [{ vertical: "goods", digital_kind: "app" }, { vertical: "digital" }, { vertical: "digital" }],
  ] as const) {
    assert.deepEqual(nextSells(previous, input), expected, JSON.stringify(input));
  }
  // A kind left over on a brand that sells goods must not show in the label.
  assert.equal(brandSellsLabel({ vertical: "goods", digital_kind: "app" })?.zh, "实物商品");
});

test("an English form is suggested once, counts when it is confirmed, and only for that wording", async (t) => {
  const { owner, save, profile } = await startOnboarding(t);
  const path = "/v1/onboarding/company-facts/legal_name/english";
  const suggested = async () => (await dataOf(owner.post<{ suggested?: string }>(`${path}/suggest`, {}))).suggested;
  await save({ legal_name: "灯火有限公司" });
  // With no model source added yet, asking for a suggestion gives undefined instead of an error.
  assert.equal(await suggested(), undefined);
  await addModelSource(t, owner, { answers: [{ text: "灯火 Ltd" }, { text: ' "Denghuo Ltd"\n' }, { text: "Other" }] });
  // The awaits run one after the other, so the answers are used in order. The first still has
  // Chinese characters in it and is rejected, the second is stripped of quotes and line break, and
  // the third call returns that stored suggestion, so "Other" is never seen.
  assert.deepEqual(
    [await suggested(), await suggested(), await suggested()],
    [undefined, "Denghuo Ltd", "Denghuo Ltd"],
  );
  assert.equal(profile().companyFacts().legal_name_en, undefined);

  const confirmation = { source: "灯火有限公司", english: "Denghuo Co., Ltd." };
  await dataOf(owner.put(path, confirmation));
  assert.equal(profile().companyFacts().legal_name_en, "Denghuo Co., Ltd.");
  // A confirmation holds for the Chinese wording it was given for. Once the legal name changes,
  // the English form no longer counts, and confirming it with the old source is a conflict.
  await save({ legal_name: "萤火有限公司" });
  assert.equal((await owner.put(path, confirmation)).error?.code, "conflict");
  assert.equal(profile().companyFacts().legal_name_en, undefined);
});

test("profiles of earlier forms are settled once, after a backup", async (t) => {
  const { server, owner, logged, profile } = await startOnboarding(t);
  const [unused, staffed] = [await server.addBrand("Unused"), await server.addBrand("Staffed")];
  await givePosition(server, staffed, "customer-care");
  const file = openStore(PROFILES_FILE, PROFILES_MIGRATIONS);
  t.after(() => file.close());
  const store = createProfileStore(file);
  const ids = [owner.workspace_id, unused.workspace_id, staffed.workspace_id] as const;
  // These records still use the former offering field and hold addresses per brand, as settling
  // expects to find them. They are written straight to the store because the form would already
  // save them in the new shape.
  store.put(ids[0], { set_at: "2025-01-01T00:00:00Z", postal_address: "Old Street 1", offering: "saas" });
  store.put(ids[1], { set_at: "2025-03-01T00:00:00Z", offering: "unknown" });
  store.put(ids[2], { set_at: "2025-02-01T00:00:00Z", postal_address: "New Street 2", offering: "physical" });
  const settle = () => settleProfiles({ server: server.inside, store, workspace_id: owner.workspace_id }, ids);
  // The second run must change nothing. If it did, the events counted below would appear twice.
  settle();
  settle();

  // Join turns undefined into an empty piece, so "true,false,,," reads as provisional, not
  // completed, and no offering, vertical or kind. That is the brand with the "unknown" offering,
  // while "saas" became digital software and "physical" became goods.
  const settled = ids.map((id) => {
    const { provisional, offering, vertical, digital_kind } = store.get(id) ?? {};
    return [provisional, store.completed(id), offering, vertical, digital_kind].join();
  });
  assert.deepEqual(settled, [",false,,digital,software", "true,false,,,", ",true,,goods,"]);
  // The company can keep one address only, and here it is the one dated February, not January. The
  // one that lost is still found in the backup table, which is what makes the move recoverable.
  assert.equal(profile().companyProfile()?.postal_address, "New Street 2");
  assert.deepEqual(logged("workspace.company_settled"), [{ address_moved: true, synced: 3, brands: 3 }]);
  assert.equal(logged("workspace.profile_reopened").length, 1);
  assert.match(JSON.stringify(file.prepare("SELECT json FROM brand_profile_backups").all()), /Old Street 1/);
});
