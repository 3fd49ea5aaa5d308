/*
 * Checks which shops, product lines and products a grant reaches, and how that follows when a
 * range group is edited or a line gets a successor. The first two tests are long sequences on one
 * store, where each step relies on the state left by those before it. The others call the matching
 * functions directly.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  productLineMatches,
  rangeCoversRef,
  rangeTargetOfProduct,
  resolveChain,
  shopifyLineQuery,
} from "../src/index.ts";
import { packagedStore } from "./store-kit.ts";

const shop = (id: string) => ({ kind: "store", id });
const [A, B, C] = [shop("a"), shop("b"), shop("c")];

test("a group's members reach its holders, and leave with the group", () => {
  const store = packagedStore();
  const { rangeGroups, assignments, grant, expansions } = store;
  // The repeated A and the padded name are there to be cleaned up.
  const group = rangeGroups.create({ workspace_id: "ws", name: " 灯 ", members: [A, B, A] });
  const { id } = grant({ ranges: [A], range_groups: [group.id] });
  const readsOrders = () => store.can(id, "order", "read", { range: "own", sensitivity: "internal" });
  assert.throws(() => grant({ workspace_id: "other", range_groups: [group.id] }), { code: "not_found" });
  rangeGroups.update(group.id, { name: "灯具" });
  rangeGroups.update(group.id, { members: [B, C] });
  // One entry for two updates: renaming the group expands nothing. Going from A, B to B, C adds C
  // and removes A, although A was also passed to the grant directly.
  assert.deepEqual(
    expansions.map(({ added, removed, ranges }) => [added, removed, ranges]),
    [[[C], [A], [B, C]]],
  );
  assert.throws(() => rangeGroups.delete(group.id), { message: /^还有 1 个岗位挂着「灯具」/ });
  assert.equal(readsOrders(), true);

  // Clearing the groups takes the ranges that came from them, and the key itself disappears
  // instead of staying as an empty list. With no range left, orders can't be read.
  const updated = assignments.update(id, { range_groups: [] });
  assert.deepEqual([updated.ranges, "range_groups" in updated, readsOrders()], [[], false, false]);
  rangeGroups.delete(group.id);
  assert.deepEqual(rangeGroups.list("ws"), []);
});

test("a superseded line is read-only, and its holders follow its successor", () => {
  const store = packagedStore();
  const { productLines, assignments, grant } = store;
  const line = (name: string, parent = A) =>
    productLines.create({ id: name, workspace_id: "ws", name, parent, rule: { platform: "shopify", tags: [name] } });
  line("old");
  line("new");
  assert.throws(() => line("old"), { message: "产品线 old 已经有了" });
  assert.throws(() => line("third", { kind: "brand", id: "ws" }), { code: "invalid_input" });
  const { id } = grant({ ranges: [{ kind: "product_line", id: "old" }] });
  // Gives true when the target is in range, else the refusal's code.
  const verdict = (tag: string, parent = A) => {
    const result = store.targetInRange(id, {
      platform: "shopify",
      product_ids: ["1"],
      attributes: { tags: [tag] },
      parent,
    });
    return result.ok || result.code;
  };
  // The tag alone isn't enough: the same product under shop B is outside a line whose parent is A.
  assert.deepEqual([verdict("old"), verdict("old", B)], [true, "target_out_of_range"]);

  productLines.supersede("old", "new");
  // The grant still names "old", yet it now matches by the rule of "new".
  assert.deepEqual([verdict("old"), verdict("new")], ["target_out_of_range", true]);
  assert.throws(() => productLines.update("old", { name: "x" }), { code: "conflict" });
  assert.throws(() => productLines.supersede("new", "new"), { code: "invalid_input" });
  // Pointing "new" back at "old" could close a loop; resolving from "old" must still end, and at
  // "old" itself.
  productLines.supersede("new", "old");
  assert.equal(resolveChain("old", (next) => productLines.get(next))?.id, "old");
  // Without a second argument the successor is cleared, which makes the line editable again.
  productLines.supersede("old");
  assert.equal(productLines.update("old", { name: "x" }).name, "x");
  assignments.revoke(id);
  // A revoked grant is told apart from one whose ranges merely miss the target.
  assert.equal(verdict("old"), "unassigned_range");
});

test("a brand covers all but brands, and an account its own markets", () => {
  const brand = { kind: "brand", id: "ws" };
  const account = { kind: "account", id: "seller" };
  assert.deepEqual(
    [A, { ...brand, id: "other" }].map((target) => rangeCoversRef(brand, target)),
    [true, false],
  );
  // "seller2:US" also begins with "seller", so the match has to include the colon.
  assert.deepEqual(
    ["seller:US", "seller2:US"].map((id) => rangeCoversRef(account, { kind: "market", id })),
    [true, false],
  );
});

test("an empty prefix matches nothing, and a value can't break out of the shop's query", () => {
  const target = rangeTargetOfProduct({ type: "product", id: "1" }, { asin: "B0", sku: "LAMP-1", tags: ["a", 1] });
  assert.equal(target?.platform, "amazon");
  // Every string starts with the empty string, so a blank prefix taken literally would match the
  // whole shop.
  assert.deepEqual(
    ["", "LAMP"].map((prefix) => productLineMatches({ platform: "amazon", sku_prefixes: [prefix] }, target)),
    [false, true],
  );
  // No conditions gives no query, since an empty one would leave the search unrestricted.
  assert.equal(shopifyLineQuery({ platform: "shopify", tags: [] }), undefined);
  // Quotes and backslashes are escaped, so the second tag stays one quoted value and its OR never
  // becomes an operator. Tags come before vendors whatever the order of the rule's members.
  assert.equal(
    shopifyLineQuery({ platform: "shopify", vendors: ["v"], tags: ["a", 'b" OR \\'] }),
    String.raw`(tag:"a" OR tag:"b\" OR \\") OR (vendor:"v")`,
  );
});
