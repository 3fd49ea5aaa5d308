/*
 * Exercises range groups and product lines, which describe what an assignment covers, from
 * creation through change to deletion. Each test takes a server from startOrg, works as the owner
 * and brings in a second brand to show where one brand's records end. Results are read from the
 * role store, the logged payloads and the routes for duplicates and range options.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { OrgDuplicateHit, ProductLineView, RangeGroupView, RangeOption } from "@plenvaro/api";
import { dataOf } from "../../src/testing/index.ts";
import { refusalOf, startOrg } from "./org-kit.ts";

const GROUPS = "/v1/org/range-groups";
const LINES = "/v1/org/product-lines";
const store = (id: string) => ({ kind: "store", id });

test("a range group's holders follow its members, and keep it from being deleted", async (t) => {
  const { server, owner, assign, logged } = await startOrg(t);
  const { id } = await dataOf(owner.post<RangeGroupView>(GROUPS, { name: "North", members: [store("a")] }));
  const [held] = await assign(await server.addPerson(), { role_id: "dtc.support", range_groups: [id] });
  const members = [store("b"), store("c")];
  await dataOf(owner.patch(`${GROUPS}/${id}`, { members }));
  // The assignment holds the group's members as its own ranges, so changing the group has to
  // rewrite them, here from store a to stores b and c.
  assert.deepEqual(server.inside.roles.assignments.require(held.id).ranges, members);
  assert.deepEqual(logged("range_group.updated"), [
    { range_group_id: id, name: "North", members: 2, members_before: 1 },
  ]);
  // A partial comparison, so the payload may carry further fields without failing the test.
  assert.partialDeepStrictEqual(logged("assignment.range_expanded"), [
    { assignment_id: held.id, range_group: id, added: members, removed: [store("a")] },
  ]);

  const other = await server.addBrand();
  const line = { name: "Lamps", parent: store("z"), rule: { platform: "manual", product_ids: ["1"] } };
  // The product line does exist, but in the other brand, so a change or a new group that refers to
  // it has to end in 404.
  const foreign = [{ kind: "product_line", id: (await dataOf(other.post<ProductLineView>(LINES, line))).id }];
  assert.equal((await owner.patch(`${GROUPS}/${id}`, { members: foreign })).status, 404);
  assert.equal((await owner.post(GROUPS, { name: "South", members: foreign })).status, 404);
  assert.deepEqual(await refusalOf(other.patch(`${GROUPS}/${id}`, { name: "Mine" })), [
    "not_found",
    `没有这个品牌：${id}`,
  ]);
  assert.equal((await owner.delete(`${GROUPS}/${id}`)).status, 409);
  // While the assignment stands the group cannot be deleted (409). Once it is revoked it no longer
  // counts, and the same request goes through.
  await dataOf(owner.post(`/v1/org/assignments/${held.id}/revoke`));
  await dataOf(owner.delete(`${GROUPS}/${id}`));
  assert.deepEqual(logged("range_group.deleted"), [{ range_group_id: id, name: "North" }]);
});

test("something that the brand has already is created only with a reason, which is logged", async (t) => {
  const { server, owner, org, logged } = await startOrg(t);
  const first = await dataOf(owner.post<RangeGroupView>(GROUPS, { name: "ACME-Shop", members: [] }));
  // It differs from ACME-Shop only in letter case and in a space for the hyphen, which is too
  // little to make it a new name.
  const twin = { name: "acme shop", members: [] };
  const creator = (await org()).personName(owner.person_id);
  assert.deepEqual(await refusalOf(owner.post(GROUPS, twin)), [
    "similar_exists",
    `已有「ACME-Shop」（${creator} 建的，0 个岗位挂着）→ 直接用它`,
  ]);
  const because = (reason: string) =>
    owner.post<RangeGroupView>(GROUPS, { ...twin, duplicate_ack: { reason, similar_to: first.id } });
  // The reason is measured without its outer spaces: ten characters are sent, but only seven
  // count, one short of the minimum. The next reason has exactly eight and is accepted.
  assert.deepEqual((await because(" 这是欧洲那家店  ")).error?.details, { field: "duplicate_ack.reason", min: 8 });
  const { id } = await dataOf(because("这是欧洲的那家店"));
  // The first event belongs to ACME-Shop, which was created without a duplicate, so it is cut off.
  assert.deepEqual(logged("range_group.created").slice(1), [
    { range_group_id: id, name: "acme shop", members: 0, duplicate_reason: "这是欧洲的那家店", duplicate_of: first.id },
  ]);

  // Leaving out the first group makes the twin the only possible hit, so the count drops to zero
  // once the twin is superseded.
  const query = { kind: "range_group", ...twin, exclude_id: first.id };
  const hits = async () => (await dataOf(owner.post<OrgDuplicateHit[]>("/v1/org/duplicates/check", query))).length;
  assert.equal(await hits(), 1);
  server.inside.roles.rangeGroups.supersede(id, first.id);
  assert.equal(await hits(), 0);
  // Similar names are only sought within a brand, so the second brand needs no reason.
  await dataOf((await server.addBrand()).post(GROUPS, twin));
});

test("a product line is stored tidy, and offered beside the ranges that are in use", async (t) => {
  const { server, owner, assign } = await startOrg(t);
  const shop = store("acme.myshopify.com");
  const input = {
    name: "Lamps",
    parent: shop,
    rule: { platform: "shopify", tags: [" lamp ", "", "lamp"], vendors: [] },
  };
  const { id, rule } = await dataOf(owner.post<ProductLineView>(LINES, input));
  // Tags are trimmed, then blanks and repeats go, which leaves one of three. The empty vendors
  // list is dropped altogether.
  assert.deepEqual(rule, { platform: "shopify", tags: ["lamp"] });
  // A new name does not help when the parent and the rule are the same.
  assert.equal((await owner.post(LINES, { ...input, name: "Lights" })).error?.code, "similar_exists");
  const other = await server.addBrand();
  assert.deepEqual(await refusalOf(other.delete(`${LINES}/${id}`)), ["not_found", `没有这条产品线：${id}`]);

  const ann = await server.addPerson();
  await assign(ann, { role_id: "dtc.support", ranges: [{ kind: "product_line", id }, shop] });
  // This range is granted and revoked again, so it must be missing from both the options and the
  // duplicate hits.
  const [ended] = await assign(ann, { role_id: "dtc.store", ranges: [store("old")] });
  await dataOf(owner.post(`/v1/org/assignments/${ended.id}/revoke`));
  const [whole, ...rest] = await dataOf(ann.get<RangeOption[]>("/v1/org/range-options"));
  assert.match(whole?.label ?? "", /^整个品牌（.+）$/);
  // After the whole brand, the product line is offered under its name and the store under its
  // plain id.
  assert.deepEqual(
    rest.map(({ label }) => label),
    ["Lamps", shop.id],
  );

  const holdersOf = async (external_id: string) => {
    const check = owner.post<OrgDuplicateHit[]>("/v1/org/duplicates/check", { kind: "store_range", external_id });
    return (await dataOf(check)).map(({ holders }) => holders);
  };
  // An address with a scheme, capitals and a path is reduced to the store's id and finds Ann as
  // its one holder. The store whose only assignment was revoked gives no hit at all.
  assert.deepEqual([await holdersOf("https://ACME.myshopify.com/admin"), await holdersOf("old")], [[1], []]);
});
