/*
 * Checks the handling of range groups, product lines and store ranges through the package's index:
 * normalising names, matching objects, ranking candidates, deriving stores, merging and the
 * summary of a join. The small builders below make objects with only the fields a case needs. Only
 * the merge test opens a store; the others work on plain values. Expected texts are compared word
 * for word, so a change to the wording people read fails here.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openStore } from "@plenvaro/core";
import { createRoleStore, ROLES_MIGRATIONS, type ProductLineRule } from "@plenvaro/roles";
import {
  compareRangeGroups,
  comparison,
  deriveStoreRanges,
  findOrgDuplicatePairs,
  findOrgSimilar,
  joinSummary,
  matchOrgObjects,
  mergeOrgPair,
  normalizeName,
  normalizeShopifyDomain,
  pickBest,
  ruleText,
  unionRule,
  type OrgObject,
  type RangeGroupObject,
  type StorePlatform,
} from "../src/index.ts";

const store = (id: string) => ({ kind: "store", id });
const group = (id: string, name: string, members: string[] = []): RangeGroupObject => ({
  kind: "range_group",
  id,
  name,
  members: members.map(store),
});
/**
 * Every line has the same id and name, so the cases turn on the parent and the rule alone.
 */
const line = (rule: ProductLineRule, parent = "s1"): OrgObject => ({
  kind: "product_line",
  id: "pl",
  name: "Line",
  parent: store(parent),
  rule,
});
const tagged = (...tags: string[]): ProductLineRule => ({ platform: "shopify", tags });
const shop = (platform: StorePlatform, external_id: string): OrgObject => ({
  kind: "store_range",
  id: external_id,
  name: external_id,
  platform,
  external_id,
});

test("the ways of writing a name or a shop's address don't count", () => {
  // The third name loses two endings, one after the other. The last one is itself an ending and
  // stays, because stripping must leave something.
  const names = ["ACME-Shop", "ａｃｍｅ　shop", "Acme.Shop 官方旗舰店", "品牌"];
  assert.deepEqual(names.map(normalizeName), ["acmeshop", "acmeshop", "acmeshop", "品牌"]);
  for (const address of ["acme", " ACME.myshopify.com ", "https://www.acme.myshopify.com/admin?x=1"]) {
    assert.equal(normalizeShopifyDomain(address), "acme.myshopify.com");
  }
});

test("two objects are the same, similar or unrelated, with a reason for people", () => {
  // Two of three members in common make 0.67 and "similar"; one of three is already "none",
  // reported with 0. A rule with an extra vendor reaches 1 and still isn't "same", so the number
  // alone doesn't tell the verdict.
  const cases: [OrgObject, OrgObject, string, number, string?][] = [
    [group("a", "ACME-Shop"), group("b", "ａｃｍｅ shop"), "same", 1, "名字归一化后一样（acmeshop）"],
    [
      group("a", "北", ["1", "2", "3"]),
      group("b", "南", ["3", "2", "4"]),
      "similar",
      0.67,
      "名字不一样（「北」/「南」），但成员重合 67%（3、2）",
    ],
    [group("a", "北", ["1", "2", "3"]), group("b", "南", ["3", "4", "5"]), "none", 0],
    [group("a", "北"), group("b", "南"), "none", 0],
    [
      line(tagged("B", " a ")),
      line(tagged("a", "b", "")),
      "same",
      1,
      "挂在同一个范围（s1）、判据一模一样（tag=a、tag=b）",
    ],
    [line(tagged()), line({ platform: "shopify" }), "same", 1, "父范围与判据都一样（都还没填判据）"],
    [
      line(tagged("a")),
      line({ platform: "shopify", tags: ["a"], vendors: ["b"] }),
      "similar",
      1,
      "挂在同一个范围（s1）、判据有重叠但不相等（都有 tag=a，重合 100%）",
    ],
    [line(tagged("a")), line(tagged("a"), "s2"), "none", 0],
    [line(tagged()), line({ platform: "amazon" }), "none", 0],
    [shop("shopify", "acme"), shop("shopify", "acme.myshopify.com"), "same", 1, "同一个店铺域名（acme.myshopify.com）"],
    [shop("amazon", "amz:a1:us"), shop("amazon", "A1:US"), "same", 1, "同一个卖家账号 / 站点（A1:US）"],
    [shop("shopify", "x.com"), shop("amazon", "x.com"), "none", 0],
    [
      shop("other", "X.com"),
      shop("shopify", "x.com"),
      "same",
      1,
      "同一个店铺 / 账号 id（x.com；有一边没认出是哪个平台）",
    ],
    [group("a", "Line"), line(tagged()), "none", 0],
  ];
  for (const [a, b, verdict, similarity, reason] of cases) {
    // A case without a reason expects an empty list, so unrelated objects must give none.
    assert.deepEqual(matchOrgObjects(a, b), { verdict, similarity, reasons: reason ? [reason] : [] });
  }
});

test("what is the same comes before what overlaps wholly, in hits, pairs and the best match", () => {
  // Against `mine`, "b" shares the name but no member, "c" and "d" share the only member but not
  // the name, and "a" shares nothing. The list is out of order on purpose of the check: input
  // order would give "d" first.
  const existing = [
    group("d", "Zeta", ["1"]),
    group("c", "Alpha", ["1"]),
    group("b", "acme"),
    group("a", "Far", ["9"]),
  ];
  const mine = group("m", "ACME", ["1"]);
  const idsOf = (options = {}) => findOrgSimilar(mine, existing, options).map(({ id }) => id);
  assert.deepEqual(idsOf(), ["b", "c", "d"]);
  // Excluding "b" must not use up the limit of one.
  assert.deepEqual(idsOf({ exclude_id: "b", limit: 1 }), ["c"]);
  // `mine` stands first in the input, yet "m" comes second in its pairs.
  assert.deepEqual(
    findOrgDuplicatePairs([mine, ...existing]).map(({ a, b }) => a.id + b.id),
    ["bm", "cd", "cm", "dm"],
  );

  const rowAmong = (candidates: RangeGroupObject[]) => {
    const best = pickBest(
      candidates,
      (other) => compareRangeGroups(mine, other),
      ({ id }) => id,
    );
    const { verdict, theirs, similarity, suggested } = comparison("range_group", "key", mine.id, best);
    return [verdict, theirs, similarity, suggested];
  };
  // For "same" no similarity is given, and merging is suggested.
  assert.deepEqual(rowAmong(existing), ["same", "b", undefined, "merge"]);
  // "d" and "c" overlap equally, and the earlier in the list is expected. Even a full overlap only
  // suggests "create".
  assert.deepEqual(rowAmong(existing.slice(0, 2)), ["similar", "d", 1, "create"]);
  assert.deepEqual(rowAmong(existing.slice(3)), ["missing", undefined, undefined, "create"]);
});

test("one shop is one store range, however it is reached and written", () => {
  // The shop is reached twice, by an assignment and by a group's member. The department and the
  // product line are no stores and must yield no row.
  const rows = deriveStoreRanges({
    assignment_ranges: [
      store("Zed.myshopify.com"),
      { kind: "department", id: "sales" },
      { kind: "product_line", id: "pl" },
    ],
    range_groups: [{ members: [store("https://zed.myshopify.com/")] }],
    product_lines: [{ parent: { kind: "account", id: "amazon:a1" } }],
  });
  // The later row of a shop replaces the earlier one, so the name is the group's address. The
  // amazon id loses its label and is put in capitals, which sorts it before "zed".
  assert.deepEqual(
    rows.map(({ platform, external_id, name }) => [platform, external_id, name]),
    [
      ["amazon", "A1", "amazon:a1"],
      ["shopify", "zed.myshopify.com", "https://zed.myshopify.com/"],
    ],
  );
});

test("a merge gives the kept object everything, and leaves the dropped one as its alias", (t) => {
  const file = openStore("roles.db", ROLES_MIGRATIONS);
  t.after(() => file.close());
  const roles = createRoleStore({ store: file, roles: [] });
  const { rangeGroups, productLines } = roles;
  rangeGroups.create({ workspace_id: "ws", id: "g1", name: "North", members: [store("1"), store("2")] });
  rangeGroups.create({ workspace_id: "ws", id: "g2", name: "South", members: [store("2"), store("3")] });
  const ofShop = { workspace_id: "ws", parent: store("1") };
  productLines.create({ ...ofShop, id: "l1", name: "A", rule: { platform: "amazon", asins: ["1"], brand: "x" } });
  productLines.create({ ...ofShop, id: "l2", name: "B", rule: { platform: "amazon", asins: ["2", "1"], brand: "y" } });

  // Merging an object with itself or with a missing one gives nothing.
  for (const drop of ["g1", "gone"])
    assert.equal(mergeOrgPair(roles, { kind: "range_group", keep: "g1", drop }), undefined);
  // The merge hands over members 1, 2, 2 and 3. The result counts what `update` returns, so 3
  // shows that the repeated one is gone.
  assert.equal(mergeOrgPair(roles, { kind: "range_group", keep: "g1", drop: "g2" })?.members, 3);
  assert.equal(rangeGroups.get("g2")?.superseded_by, "g1");

  mergeOrgPair(roles, { kind: "product_line", keep: "l1", drop: "l2", name: "AB" });
  const kept = productLines.get("l1");
  // ASIN "1" is in both rules and appears once, before the dropped line's "2". The brands differ,
  // so the kept line's "x" stays.
  assert.deepEqual([kept?.name, kept && ruleText(kept.rule)], ["AB", "ASIN 1、2，品牌 x"]);
  assert.equal(productLines.get("l2")?.superseded_by, "l1");
  // Rules of different platforms can't be joined, so the first comes back unchanged.
  assert.deepEqual(unionRule(tagged("a"), { platform: "manual", product_ids: ["1"] }), tagged("a"));
});

test("a join's summary mentions doubts and connections only where there are some", () => {
  // The counts add up to the number of objects in both calls: 1 + 0 + 1 for two, then 1 + 1 + 1
  // for three.
  const counts = { same: 1, similar: 0, missing: 1 };
  assert.equal(
    joinSummary({ counts, objects: [1, 2], connections: [] }),
    "要并进公司的有 2 条：一样的 1 条直接合，公司还没有的 1 条新建。",
  );
  assert.match(
    joinSummary({ counts: { ...counts, similar: 1 }, objects: [1, 2, 3], connections: [1] }),
    /3 条：其中 1 条拿不准.*新建。另有 1 条个人连接/,
  );
});
