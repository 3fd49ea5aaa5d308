/*
 * Tests two sorts of company data that an owner saves over HTTP: facts, which land in the brand
 * profile, and gross margins, which are stored as knowledge cards. Facts need an existing profile
 * and are checked one by one before they are stored. A margin is not edited in place: a new one
 * for the same scope and key retires the old card, which stays readable in the knowledge list. The
 * last part feeds damaged cards to the function that turns a stored card back into a margin entry.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { GrossMarginEntry } from "@plenvaro/api";
import type { FactCard } from "@plenvaro/knowledge";
import { profile } from "../../src/onboarding/profile/feature.ts";
import { entryOf } from "../../src/organizations/company/facts/gross-margin-card.ts";
import { dataOf, type Person } from "../../src/testing/index.ts";
import { startPeers } from "./company-kit.ts";
import { refusalOf } from "./org-kit.ts";

const MARGINS = "/v1/org/gross-margins";

test("an owner saves company facts one at a time, and what can't be one is refused", async (t) => {
  const { server, owner, ada } = await startPeers(t);
  // She has the same role as the first owner and is still refused below, so the role alone doesn't
  // give the right to save facts.
  const secondOwner = await server.addPerson({ role_id: "common.owner" });
  const brandProfile = server.inside.shared(profile).of(owner.workspace_id);
  const save = (field: string, value: string, by: Person = owner) =>
    by.put(`/v1/org/company-facts/${field}`, { value });
  assert.deepEqual(await refusalOf(save("website", "lamp.example")), [
    "invalid_input",
    "公司档案还没建好，先走完开工向导。",
  ]);
  // Creates the profile. Until then even a save by the owner is refused, as the assertion before
  // this shows.
  brandProfile.saveForm({});

  const facts = {
    legal_name: "Lamp GmbH",
    postal_address: "Lichtweg 12, Ulm",
    support_phone: "+49 731 123456",
    support_email: "help@lamp.example",
    website: "https://lamp.example",
  };
  // The padding around each value must be trimmed: the final comparison expects the bare values.
  for (const [field, value] of Object.entries(facts)) await dataOf(save(field, ` ${value}\n`));
  // The requests are sent while this array is being built, not in the loop below. The name
  // constructor is one that plain objects inherit, so a careless lookup among the known fields
  // would find it.
  const refused = [
    [save("constructor", "x"), "invalid_input"],
    [save("legal_name", " "), "invalid_input"],
    [save("postal_address", "Ulm"), "invalid_input"],
    [save("support_phone", "ask us"), "invalid_input"],
    [save("support_email", "help at lamp"), "invalid_input"],
    [save("website", "javascript://lamp.example"), "invalid_input"],
    [save("support_phone", "123456", ada), "forbidden"],
    [save("legal_name", "Mine Ltd", secondOwner), "forbidden"],
  ] as const;
  for (const [index, [request, code]] of refused.entries())
    assert.equal((await refusalOf(request))[0], code, `${index}`);
  // Also proves that none of the refused requests overwrote a saved fact.
  assert.partialDeepStrictEqual(brandProfile.companyFacts(), facts);
});

test("a gross margin is a verified fact card, which the next one for the same thing retires", async (t) => {
  const { server, owner, ada } = await startPeers(t);
  const listed = async () =>
    (await dataOf(owner.get<GrossMarginEntry[]>(MARGINS))).map(({ scope, key, margin_pct }) => [
      scope,
      key,
      margin_pct,
    ]);

  // A brand-wide margin has no key, so the one sent here is dropped and listed as undefined.
  await dataOf(owner.put(MARGINS, { scope: "brand", key: "ignored", margin_pct: 40 }));
  // This key and the later L-1 count as the same SKU once trimmed and compared without case, so
  // the 25 retires the 20.
  await dataOf(owner.put(MARGINS, { scope: "sku", key: " l-1 ", margin_pct: 20 }));
  const lamps = await dataOf(
    owner.put<GrossMarginEntry>(MARGINS, { scope: "category", key: "灯具", margin_pct: 35.5 }),
  );
  // The list is by age, and cards of one instant have no order.
  await server.advance(1_000);
  await dataOf(owner.put(MARGINS, { scope: "sku", key: "L-1", margin_pct: 25 }));
  await dataOf(owner.delete(`${MARGINS}/${lamps.fact_card_id}`));
  assert.deepEqual(await listed(), [
    ["brand", undefined, 40],
    ["sku", "L-1", 25],
  ]);
  const { items: stored } = await dataOf(ada.get<{ items: FactCard[] }>("/v1/knowledge/cards"));
  // The note about the source is cut out of each statement, and sets are compared so that the
  // order of the cards doesn't matter. Both the replaced and the deleted margin remain as retired
  // cards.
  assert.deepEqual(
    new Set(stored.map(({ status, statement }) => `${status} ${statement.replace("（负责人在公司页填写）", "")}`)),
    new Set([
      "active 整个品牌的毛利率是 40%",
      "retired SKU l-1的毛利率是 20%",
      "retired 品类「灯具」的毛利率是 35.5%",
      "active SKU L-1的毛利率是 25%",
    ]),
  );
  assert.equal((await ada.put(MARGINS, { scope: "brand", margin_pct: 1 })).status, 403);
  assert.equal((await owner.put(MARGINS, { scope: "brand", margin_pct: 0 })).status, 400);
  // The same card was deleted above, and a retired card can't be deleted twice.
  assert.equal((await owner.delete(`${MARGINS}/${lamps.fact_card_id}`)).status, 404);

  const card = stored.find(({ status }) => status === "active");
  assert.ok(card);
  // Each edit spoils one thing in an otherwise good card: an empty key, an unknown scope, a number
  // sent as text, and a margin of 140. entryOf must answer undefined rather than throw.
  const edits = [
    { scope: "sku", key: "", margin_pct: 10 },
    { scope: "shop", key: "a", margin_pct: 10 },
    { scope: "brand", margin_pct: "10" },
    { scope: "brand", margin_pct: 140 },
  ];
  for (const structured of edits) assert.equal(entryOf({ ...card, structured }), undefined);
  assert.equal(entryOf({ ...card, subject: { type: "price" } }), undefined);
});
