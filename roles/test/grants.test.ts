/*
 * Checks what a grant keeps and refuses over its life: across a restart, when a whole position is
 * applied, when it is updated or revoked, and when its role gets a new major version. Each test
 * builds its own packaged store, so no grants carry over between them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { packagedStore } from "./store-kit.ts";

test("a brand's copy of a role outlives a restart, and no other brand sees it", () => {
  const first = packagedStore();
  const role_id = first.roles.freeCopyId("dtc.support");
  const copy = first.roles.putCopy("ws", { ...first.roles.require("dtc.support"), id: role_id });
  const { id } = first.grant({ role_id });
  // Building a second store over the first one's storage stands in for the restart; anything held
  // only in memory would be lost here.
  const second = packagedStore(first.store);
  const { roles, grant } = second;
  assert.deepEqual(second.effectiveConfig(id), first.effectiveConfig(id));
  assert.deepEqual(
    ["ws", "other"].map((brand) => roles.list(brand).some((role) => role.id === role_id)),
    [true, false],
  );
  assert.throws(() => grant({ role_id, workspace_id: "other" }), { code: "not_found" });
  // The id already belongs to "ws", so another brand can't take it. A packaged role's own id can't
  // be used for a copy either.
  assert.throws(() => roles.putCopy("other", copy), { code: "conflict" });
  assert.throws(() => roles.putCopy("ws", roles.require("dtc.support")), { code: "conflict" });
  assert.equal(roles.freeCopyId("dtc.support"), "dtc.support-custom-2");
});

test("a position is granted whole or not at all", () => {
  const { assignments } = packagedStore();
  const position = {
    id: "p",
    roles: [{ role: "dtc.seo" }, { role: "dtc.support", default: true }, { role: "no.such" }],
  };
  const apply = (...include: string[]) =>
    assignments.applyPosition(position, "ann", "ws", [], { granted_by: "bo", include });
  // "pr.press" is no duty of this position, whereas "no.such" is listed but names no role; hence
  // the two codes.
  assert.throws(() => apply("pr.press"), { code: "invalid_input" });
  assert.throws(() => apply("no.such"), { code: "not_found" });
  // "dtc.support" is a default and comes before the missing role, so granting one by one would
  // have left it behind.
  assert.deepEqual(assignments.listByPerson("ann"), []);
  assert.deepEqual(
    apply("dtc.seo").map(({ role_id }) => role_id),
    ["dtc.seo", "dtc.support"],
  );
});

test("an update that loosens a cap stores nothing, and a revoked grant takes none", () => {
  const { assignments, grant } = packagedStore();
  const granted = grant();
  const cap = (max_replies_per_day: number) =>
    assignments.update(granted.id, { mandate_overrides: { reply_customer: { caps: { max_replies_per_day } } } });
  assert.throws(() => cap(51), { code: "invalid_input" });
  // The refused 51 must leave the stored grant exactly as it was.
  assert.deepEqual(assignments.get(granted.id), granted);
  assert.deepEqual(cap(5), assignments.get(granted.id));
  assignments.revoke(granted.id);
  // 4 would be tighter than 5, so it is the revocation that refuses it.
  assert.throws(() => cap(4), { code: "conflict" });
});

test("a new major is stale until it is reconfirmed, which keeps the track record", () => {
  const store = packagedStore();
  const { roles, assignments, grant } = store;
  const { id } = grant();
  store.recordDecision(id, "reply_customer", "accepted");
  assert.equal(assignments.reconfirm(id), undefined);
  roles.register({ ...roles.require("dtc.support"), version: "1.9.0" });
  assert.equal(store.staleMajor(id), undefined);
  // "10.0.0" and "1.0.0" share their first digit, so the major must be read up to the dot.
  roles.register({ ...roles.require("dtc.support"), version: "10.0.0" });
  assert.equal(store.staleMajor(id)?.to, "10.0.0");
  // The grant still stood at the version it was made with; the minor release in between did not
  // move it.
  assert.equal(assignments.reconfirm(id)?.from, "1.0.0");
  assert.equal(store.staleMajor(id), undefined);
  assert.equal(assignments.require(id).automation_state.reply_customer?.adoption.accepted, 1);
});
