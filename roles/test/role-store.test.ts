/*
 * Exercises the role store end to end, from granting a role to asking what the grant allows. The
 * tests build their store through `setUp`, which loads one role document and stops the clock at
 * `NOW`, so whole records can be compared. A test then grants through `grant`, changes something
 * (a revocation, a rollback, a new role version, a policy) and asks `can` or `effectiveConfig`
 * again. Answers are often read before the change as well, so that one remembered from before it
 * would show.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { JsonValue } from "@plenvaro/contracts";
import { openStore } from "@plenvaro/core";
import {
  createRoleStore,
  ROLES_MIGRATIONS,
  type AccessRequest,
  type Assignment,
  type AssignmentInput,
} from "../src/index.ts";
import { roleFromDocument } from "../src/documents/index.ts";

const NOW = "2026-03-02T08:00:00.000Z";
const SHOP = { kind: "store", id: "shop-1" };
const OWN: AccessRequest = { range: "own", sensitivity: "internal" };

/**
 * The gaps matter as much as the entries. The order scope is `assigned` and so counts only for a
 * grant with ranges, while the knowledge scope does without. `refund` has no automation entry and
 * `reply` no mandate or route, which lets the last test see the defaults.
 */
const SUPPORT = roleFromDocument({
  id: "dtc.support",
  version: "1.2.0",
  name: { zh: "客服", en: "Support" },
  description: "回客户的信",
  domain: "dtc",
  scopes: [
    { domain: "order", ops: ["read", "write"], range: "assigned", max_sensitivity: "confidential" },
    { domain: "knowledge", ops: ["read"], range: "workspace", max_sensitivity: "internal" },
  ],
  actions: [
    {
      id: "refund",
      change_kind: "refund",
      risk_class: "high",
      route_to: "scope_manager",
      mandate: { caps: { max_amount: 50, paid_only: true, notify: false, currencies: ["USD", "EUR"] } },
    },
    { id: "reply", draft_channel: "email", risk_class: "low" },
  ],
  automation: { reply: { initial: "L2", ceiling: "L3" } },
});

/**
 * Handing in the store of an earlier call puts a second role store over the same data, which
 * stands for a restart. `changed` starts empty on each call.
 */
function setUp(store = openStore("roles.sqlite", ROLES_MIGRATIONS)) {
  const changed: Assignment[] = [];
  const roles = createRoleStore({
    store,
    roles: [SUPPORT],
    clock: { now: () => NOW },
    onAssignmentChanged: (assignment) => changed.push(assignment),
  });
  // The input is spread last, so a test names only what differs from ann holding the support role
  // in `ws`.
  const grant = (input: Partial<AssignmentInput> = {}) =>
    roles.assignments.create({ person_id: "ann", workspace_id: "ws", role_id: SUPPORT.id, granted_by: "bo", ...input });
  return { store, roles, grant, changed };
}

test("an assignment is stored with its version, distinct ranges and starting levels", () => {
  const { store, grant, changed } = setUp();
  // Two equal ranges that are different objects: they have to be compared by value to end up as
  // one.
  const granted = grant({ ranges: [SHOP, { ...SHOP }] });
  assert.deepEqual(granted, {
    id: granted.id,
    person_id: "ann",
    workspace_id: "ws",
    role_id: "dtc.support",
    role_version: "1.2.0",
    ranges: [SHOP],
    automation_state: {
      reply: {
        level: "L2",
        adoption: { accepted: 0, edited: 0, rejected: 0, since: NOW },
        last_change: { at: NOW, reason: "assignment_created" },
      },
    },
    granted_by: "bo",
    granted_at: NOW,
  });
  assert.deepEqual(changed, [granted]);
  // The new role store has seen no grant, so what it answers must come from the stored rows.
  const restarted = setUp(store).roles;
  assert.deepEqual(restarted.assignments.get(granted.id), granted);
  assert.equal(restarted.can(granted.id, "order", "write", OWN), true);
});

test("a role that isn't loaded, or not at that version, is not granted", () => {
  const { roles, grant } = setUp();
  // Every plain object inherits a property of this name, so a lookup by bare key would find
  // something that is no role.
  assert.throws(() => grant({ role_id: "constructor" }), { code: "not_found" });
  assert.throws(() => grant({ role_version: "1.0.0" }), {
    code: "conflict",
    message: "role dtc.support is loaded at 1.2.0, cannot grant 1.0.0",
  });
  // Both refusals must come before anything is written.
  assert.deepEqual(roles.assignments.listByWorkspace("ws"), []);
});

test("a scope reaches narrower ranges and lower levels, and an assigned one needs ranges", () => {
  const { roles, grant } = setUp();
  const withShop = grant({ ranges: [SHOP] }).id;
  const without = grant().id;
  // Ranges widen from own over assigned to workspace, and levels rise from public over internal
  // and confidential to restricted. Order is granted up to assigned and confidential, so own and
  // public pass, but workspace or restricted don't. Without ranges, even the workspace-wide
  // knowledge scope refuses a request for `assigned`, though it allows `workspace`. An unknown
  // assignment gets false, not an error.
  const cases: [string, string, string, AccessRequest["range"], AccessRequest["sensitivity"], boolean][] = [
    [withShop, "order", "write", "assigned", "confidential", true],
    [withShop, "order", "read", "own", "public", true],
    [withShop, "order", "read", "workspace", "public", false],
    [withShop, "order", "read", "assigned", "restricted", false],
    [withShop, "knowledge", "write", "own", "public", false],
    [withShop, "policy", "read", "own", "public", false],
    [withShop, "knowledge", "read", "assigned", "internal", true],
    [without, "knowledge", "read", "assigned", "internal", false],
    [without, "knowledge", "read", "workspace", "internal", true],
    [without, "order", "read", "own", "public", false],
    ["asg_unknown", "knowledge", "read", "own", "public", false],
  ];
  for (const [index, [id, domain, op, range, sensitivity, allowed]] of cases.entries()) {
    assert.equal(roles.can(id, domain, op, { range, sensitivity }), allowed, `case ${index}`);
  }
});

test("a revocation ends every right at once, and happens once", () => {
  const { roles, grant, changed } = setUp();
  const { id } = grant();
  assert.equal(roles.can(id, "knowledge", "read", OWN), true);
  const revoked = roles.assignments.revoke(id, { handover_to: "bo" });
  assert.deepEqual([revoked.revoked_at, revoked.handover_to], [NOW, "bo"]);
  // The grant was reported first, so the revocation is the last entry.
  assert.deepEqual(changed.at(-1), revoked);
  assert.equal(roles.can(id, "knowledge", "read", OWN), false);
  // A revoked assignment still has a configuration, with nothing in it, whereas a second
  // revocation throws.
  const { scopes, actions } = roles.effectiveConfig(id);
  assert.deepEqual([scopes, actions], [[], []]);
  assert.throws(() => roles.assignments.revoke(id), { message: `assignment ${id} is already revoked at ${NOW}` });
  assert.throws(() => roles.assignments.revoke("asg_unknown"), { code: "not_found" });
});

test("a grant that is rolled back gives no right", () => {
  const { store, roles, grant } = setUp();
  // Declared outside the transaction, so that the id outlives the throw.
  let id = "";
  assert.throws(
    () =>
      store.transaction(() => {
        id = grant().id;
        // Within the transaction the grant already counts. Asking here also gives the store a
        // chance to remember the answer, which the rollback must then undo.
        assert.equal(roles.can(id, "knowledge", "read", OWN), true);
        throw new RangeError("a later step fails");
      }),
    RangeError,
  );
  assert.equal(roles.can(id, "knowledge", "read", OWN), false);
});

test("a role that is registered again holds for those who have it already", () => {
  const { roles, grant } = setUp();
  const { id } = grant();
  assert.equal(roles.can(id, "knowledge", "read", OWN), true);
  // The grant stored `reply` at L2. The new ceiling of L1 is below that, so the effective level
  // drops to L1 without a new grant.
  const lowered = { reply: { ceiling: "L1" } };
  roles.roles.register(roleFromDocument({ ...SUPPORT, scopes: [], automation: lowered }));
  assert.equal(roles.can(id, "knowledge", "read", OWN), false);
  assert.equal(roles.effectiveConfig(id).automation.reply?.level, "L1");
});

test("lists keep to their filter, oldest first, and copies and heirs count for their base role", () => {
  const { roles, grant } = setUp();
  // The first two count as a copy and an heir of `dtc.support`. The third merely begins with the
  // same letters, so matching by prefix alone would wrongly take it in.
  for (const id of ["dtc.support-custom-2", "dtc.support@1", "dtc.support-customers"]) {
    roles.roles.register(roleFromDocument({ ...SUPPORT, id }));
  }
  // The clock stands still, so all six grants bear the same time, and their order can't be told
  // from `granted_at` alone.
  const first = grant().id;
  const elsewhere = grant({ workspace_id: "other" }).id;
  const copy = grant({ person_id: "cy", role_id: "dtc.support-custom-2" }).id;
  const heir = grant({ person_id: "cy", role_id: "dtc.support@1" }).id;
  const unrelated = grant({ person_id: "cy", role_id: "dtc.support-customers" }).id;
  const ended = roles.assignments.revoke(grant().id).id;
  const { assignments } = roles;
  const ids = (list: Assignment[]) => list.map(({ id }) => id);
  assert.deepEqual(ids(assignments.listByPerson("ann")), [first, elsewhere]);
  assert.deepEqual(ids(assignments.listByPerson("ann", { workspace_id: "ws", include_revoked: true })), [first, ended]);
  assert.deepEqual(ids(assignments.listByWorkspace("ws")), [first, copy, heir, unrelated]);
  assert.deepEqual(ids(assignments.listByRole("dtc.support", { workspace_id: "ws" })), [first]);
  assert.deepEqual(ids(assignments.listByBaseRole("dtc.support", { workspace_id: "ws" })), [first, copy, heir]);
});

/**
 * The role caps `max_amount` at 50 and the policy at 80, and the policy's figure is the limit: 80
 * passes and 81 doesn't. Text is no substitute for a number, `paid_only` can't be switched off,
 * and a list may only shrink. A cap that neither sets is accepted, even under a name that objects
 * inherit.
 */
const OVERRIDES: [caps: Record<string, JsonValue>, accepted: boolean][] = [
  [{ max_amount: 80 }, true],
  [{ max_amount: 81 }, false],
  [{ max_amount: "10" }, false],
  [{ notify: true }, true],
  [{ paid_only: false }, false],
  [{ currencies: ["EUR"] }, true],
  [{ currencies: ["EUR", "JPY"] }, false],
  [{ constructor: 3 }, true],
];

for (const [caps, accepted] of OVERRIDES) {
  test(`under a policy of 80, the override ${JSON.stringify(caps)} is ${accepted ? "stored" : "refused"}`, () => {
    const { roles, grant } = setUp();
    // The policy has to be there before the grant, since overrides are checked when the assignment
    // is created.
    roles.policies.put({ workspace_id: "ws", mandates: { refund: { caps: { max_amount: 80 } } }, global_caps: {} });
    const input = { mandate_overrides: { refund: { caps } } };
    if (accepted) assert.deepEqual(grant(input).mandate_overrides, input.mandate_overrides);
    else assert.throws(() => grant(input), { code: "invalid_input", message: /只能收紧/ });
    // A refused override leaves no assignment behind, not even one without the override.
    assert.equal(roles.assignments.listByWorkspace("ws").length, accepted ? 1 : 0);
  });
}

test("the effective configuration takes role, policy and overrides together", () => {
  const { roles, grant } = setUp();
  const { id } = grant({ mandate_overrides: { refund: { caps: { max_amount: 40, currencies: ["EUR"] } } } });
  const elsewhere = grant({ workspace_id: "other" }).id;
  // Put after both grants, so it must take effect when the configuration is read.
  roles.policies.put({
    workspace_id: "ws",
    mandates: { refund: { caps: { paid_only: false } } },
    global_caps: { max_amount: 30 },
    separation_of_duties: ["refund"],
  });
  const { scopes, actions, automation } = roles.effectiveConfig(id);
  // The grant has no ranges, so the order scope falls away and the knowledge scope is left.
  assert.deepEqual(scopes, SUPPORT.scopes.slice(1));
  // For `max_amount` the lowest wins: the override says 40, the global cap 30, so 30. The policy's
  // `paid_only: false` replaces the role's true, and the currencies come from the override.
  // `reply` has neither caps nor route and gets an empty set and `role_holder`.
  assert.deepEqual(
    actions.map(({ mandate, route_to, separation_of_duties }) => [mandate.caps, route_to, separation_of_duties]),
    [
      [{ max_amount: 30, paid_only: false, notify: false, currencies: ["EUR"] }, "scope_manager", true],
      [{}, "role_holder", false],
    ],
  );
  // `refund` has no automation entry and gets L1 as both level and ceiling.
  assert.deepEqual(automation, { refund: { level: "L1", ceiling: "L1" }, reply: { level: "L2", ceiling: "L3" } });
  // The other workspace has no policy, so the role's own 50 stands.
  assert.equal(roles.effectiveConfig(elsewhere).actions[0]?.mandate.caps.max_amount, 50);
});
