/*
 * Runs the assignment routes of the org API against a started test server and compares the answers
 * with what the server's role store, approval cards and event log hold. Each test gets its own
 * server from startOrg, acts through clients for the owner, for added people or for a second
 * brand, and reads state back over HTTP or straight from server.inside. Two tests restart the
 * server between writing and reading, so that their assertions meet the state that came through
 * the restart. Decisions on cards are followed by server.advance(0) before their counts are read.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { AssignmentView, AutomationView, RoleDetailView, RoleView } from "@plenvaro/api";
import type { ApprovalItem, DecisionAction } from "@plenvaro/contracts";
import { dataOf, givePosition, type Client } from "../../src/testing/index.ts";
import { refusalOf, startOrg } from "./org-kit.ts";

const PATH = "/v1/org/assignments";
/**
 * The copy's id is derived from the role's: the first is dtc.support-custom, and the next one,
 * even in another brand, is dtc.support-custom-2.
 */
const copySupport = (client: Client) => dataOf(client.post<RoleDetailView>("/v1/org/roles/dtc.support/copy"));

/**
 * Flattens the caps of all actions into [action id, cap name, value], picks one, and returns a
 * builder of mandate_overrides for that cap alone. With a cap of 50, a change of -1 gives 49,
 * which is tighter, and +1 gives 51, which is looser than the role allows. The limit is read once,
 * so both changes are relative to the role's own cap and not to an earlier override.
 */
function firstCapOf({ actions }: RoleDetailView) {
  const caps = actions.flatMap(({ id, mandate }) => Object.entries(mandate.caps).map((cap) => [id, ...cap] as const));
  // Caps may hold values other than numbers, which are passed over. Without a numeric cap the test
  // stops here, because there would be nothing to tighten or loosen.
  const [action_id, name, limit] = caps.find(([, , value]) => typeof value === "number") ?? assert.fail("no cap");
  return (change: number) => ({ [action_id]: { caps: { [name]: Number(limit) + change } } });
}

test("the holder of a role copy has the same rights after a restart, and a looser cap stores nothing", async (t) => {
  const { server, owner, assign, logged } = await startOrg(t);
  const copy = await copySupport(owner);
  assert.equal(copy.id, "dtc.support-custom");
  assert.match(copy.name.zh, /（本公司）$/);
  const capChangedBy = firstCapOf(copy);
  const ann = await server.addPerson();
  const ranges = [{ kind: "brand", id: ann.workspace_id }];
  const [{ id }] = await assign(ann, { role_id: copy.id, ranges });
  await dataOf(owner.patch(`${PATH}/${id}`, { mandate_overrides: capChangedBy(-1) }));

  // A function and not a value, so that server.inside is read anew after the restart. It asks
  // can() for each op of each scope in the copy, at that scope's own range and highest
  // sensitivity.
  const rights = () => ({
    config: server.inside.roles.effectiveConfig(id),
    held: server.inside.roles.assignments.listByPerson(ann.person_id),
    allowed: copy.scopes.flatMap(({ domain, ops, range, max_sensitivity: sensitivity }) =>
      ops.map((op) => server.inside.roles.can(id, domain, op, { range, sensitivity })),
    ),
  });
  const before = rights();
  // The set shows both that no check was denied and that there was at least one, since no checks
  // at all would give an empty set.
  assert.deepEqual(new Set(before.allowed), new Set([true]));

  // The empty ranges travel with the looser cap, so a patch that stored its ranges before refusing
  // the cap would show up when the rights are compared below.
  const looser = { ranges: [], mandate_overrides: capChangedBy(1) };
  const refused = [
    owner.patch(`${PATH}/${id}`, looser),
    owner.post(PATH, { ...looser, person_id: ann.person_id, role_id: copy.id }),
    owner.post(PATH, { ...looser, person_id: ann.person_id, position_id: "customer-care" }),
  ];
  for (const { error } of await Promise.all(refused)) assert.equal(error?.code, "invalid_input");
  // The one event is from the tightening above; the refused patch must not log another.
  assert.equal(logged("assignment.updated").length, 1);

  await server.restart();
  assert.deepEqual(rights(), before);
  await dataOf(ann.with({ "x-assignment": id }).get("/v1/approvals"));
});

test("another brand neither sees nor grants a copy, and its own gets the next id", async (t) => {
  const { server, owner } = await startOrg(t);
  const { id } = await copySupport(owner);
  const other = await server.addBrand();
  // The restart comes before the second copy, so the server has to find the first id taken again,
  // although it belongs to a brand that the second one cannot see.
  await server.restart();
  assert.equal((await copySupport(other)).id, "dtc.support-custom-2");
  const listed = await dataOf(other.get<RoleView[]>("/v1/roles"));
  assert.deepEqual(
    listed.map((role) => role.id).filter((role_id) => role_id.includes("-custom")),
    ["dtc.support-custom-2"],
  );
  for (const request of [
    other.get(`/v1/org/roles/${id}`),
    other.post(`/v1/org/roles/${id}/copy`),
    other.post(PATH, { person_id: other.person_id, role_id: id }),
  ]) {
    assert.deepEqual(await refusalOf(request), ["not_found", `没有这个职责：${id}`]);
  }
});

test("a grant places the duties but not the membership, and repeating it grants nothing twice", async (t) => {
  const { server, owner, assign, org } = await startOrg(t);
  const ann = await server.addPerson();
  const granted = await assign(ann, { position_id: "customer-care" });
  const placeOf = (role: string) => granted.find(({ role_id }) => role_id === role)?.position_id;
  // One grant of the position yields an assignment for each of these two roles, but only the one
  // for dtc.support records where it was placed.
  assert.deepEqual([placeOf("dtc.support"), placeOf("common.member")], ["customer-care", undefined]);
  // The second answer equals the first, ids included, so a repeated request finds the existing
  // assignments and makes no new ones.
  assert.deepEqual(await assign(ann, { position_id: "customer-care" }), granted);

  const { person_id } = ann;
  const port = await org();
  // One role is known and the other is not: the whole grant has to throw, without keeping
  // ads.google.
  assert.throws(() => port.grant({ person_id, granted_by: owner.person_id, roleIds: ["ads.google", "no.such"] }));
  // The expected number is that of Ann's own grants, although her query names the owner.
  assert.equal(
    (await dataOf(ann.get<AssignmentView[]>(`${PATH}?person_id=${owner.person_id}`))).length,
    granted.length,
  );
  assert.equal((await owner.post(PATH, { person_id, position_id: "ads", include: ["common.owner"] })).status, 400);
  assert.equal((await owner.post(PATH, { person_id: "stranger", position_id: "ads" })).status, 404);
});

test("a brand keeps its last owner", async (t) => {
  const { server, owner, org } = await startOrg(t);
  // The second brand has an owner grant of its own, which must not count as another owner for this
  // one.
  await server.addBrand();
  const revoke = (id: string) => owner.post(`${PATH}/${id}/revoke`);
  const last = "这是最后一位负责人，先在「公司」页转交给别人，再卸下自己的";
  const ann = await server.addPerson({ role_id: "common.owner" });
  // With Ann as a second owner her grant can go, which leaves one owner for the refusals that
  // follow.
  await dataOf(revoke(ann.assignment_id));
  assert.match((await refusalOf(revoke(ann.assignment_id)))[1] ?? "", /already revoked/);
  assert.deepEqual(await refusalOf(revoke(owner.assignment_id)), ["conflict", last]);

  // What a kill leaves of an invitation that was being accepted: the grant, and no member.
  const { workspace_id, person_id: granted_by } = owner;
  server.inside.roles.assignments.create({ workspace_id, granted_by, person_id: "per_lost", role_id: "common.owner" });
  // Counting grants would find two owners here; counting members who hold the role still finds
  // one.
  assert.deepEqual(await refusalOf(revoke(owner.assignment_id)), ["conflict", last]);

  // Two grants to one person are still one owner.
  await server.addPerson({ role_id: "common.owner", person_id: owner.person_id });
  const port = await org();
  // Both grants would go at once. A check that took them one by one, with the other still
  // standing, would let the brand lose its owner.
  assert.throws(() => port.revokeAll(owner, owner.person_id), { message: last });
});

test("only a person who owns the brand changes it, and only what is that brand's", async (t) => {
  const { server, owner } = await startOrg(t);
  const ann = await server.addPerson();
  // The token is issued for the owner's own person and brand, so a refusal of run can only come
  // from its being a runtime token.
  const { token } = server.inside.identity.issue("runtime", owner.person_id, owner.workspace_id);
  const run = owner.with({ authorization: `Bearer ${token}` });
  // The routes come from the served OpenAPI document, so a changing route that gets the org tag
  // later is tested without an edit here.
  const document = (await (await owner.fetch("/openapi.json")).json()) as {
    paths: Record<string, Record<string, { tags: string[]; operationId: string }>>;
  };
  // Keeps what is tagged org, apart from GET and the paths ending in /check, which only ask a
  // question. Each path parameter becomes "x", so /v1/org/roles/{id}/copy is called as
  // /v1/org/roles/x/copy. As no such record exists, the 403 below also shows that standing is
  // checked before the record is looked up.
  const changes = Object.entries(document.paths).flatMap(([path, methods]) =>
    Object.entries(methods)
      .filter(([method, { tags }]) => tags.includes("org") && method !== "get" && !path.endsWith("/check"))
      .map(([method]) => ({ path: path.replace(/\{\w+\}/g, "x"), method: method.toUpperCase() })),
  );
  // With an empty list the loop below would pass without sending a request.
  assert.notEqual(changes.length, 0);
  // Joining and leaving are a person's own affair and not the owner's, so on these routes only the
  // runtime client is expected to be refused.
  const onesOwn = /^\/v1\/(org\/leave|org\/joins|memberships\/joins)/;
  for (const { path, method } of changes) {
    for (const client of onesOwn.test(path) ? [run] : [ann, run])
      assert.equal((await client.fetch(path, { method })).status, 403, `${method} ${path}`);
  }

  const other = await server.addBrand();
  const anns = `${PATH}/${ann.assignment_id}`;
  // The answer is 404 and not 403, both for the other brand's owner and for Ann, who is in the
  // right brand but asks for a colleague's automation.
  for (const request of [
    other.patch(anns, { ranges: [] }),
    other.post(`${anns}/revoke`),
    other.post(`${anns}/reconfirm`),
    other.get(`${anns}/automation`),
    other.post(`${anns}/automation/x/demote`, { reason: "no" }),
    ann.get(`${PATH}/${owner.assignment_id}/automation`),
  ]) {
    assert.equal((await request).status, 404);
  }
});

test("each decision counts once for its action, until an owner can promote it and demote it again", async (t) => {
  const { server, owner, brand, org } = await startOrg(t);
  const ann = await givePosition(server, await server.addPerson(), "customer-care");
  const { actions } = server.inside.roles.effectiveConfig(ann.assignment_id);
  const reply = actions.find(({ draft_channel }) => draft_channel !== undefined) ?? assert.fail("no reply action");
  const path = `${PATH}/${ann.assignment_id}/automation`;
  const row = async () =>
    (await dataOf(ann.get<AutomationView[]>(path))).find(({ action_id }) => action_id === reply.id);
  const draft = (channel = reply.draft_channel) =>
    dataOf(ann.post<ApprovalItem>("/v1/sample/drafts", { text: "Hello", channel }));
  // Reads the token from the latest delivery at the time of the call, because the first card is
  // decided twice with an unapprove in between.
  const decide = ({ id }: ApprovalItem, action: DecisionAction) => {
    const decision_token = brand().cards.require(id).deliveries.at(-1)?.decision_token ?? "";
    return brand().cards.decide(id, ann.person_id, { action, via: "workstation", decision_token, reason: "Too curt" });
  };

  const first = await draft();
  await decide(first, "approve");
  await brand().cards.unapprove(first.id, ann.person_id, { reason: "" });
  await decide(first, "approve");
  await decide(await draft(), "reject");
  await decide(await draft(), "defer");
  await decide(await draft("another-channel"), "approve");
  // The tally is built from approval.decided events, so the server gets a turn, without time
  // passing, before it is read.
  await server.advance(0);
  // As after a crash, when the last events are heard again.
  for (const event of brand().events.read({ types: ["approval.decided"] })) (await org()).countDecision(event);
  // Five decisions leave a tally of two. The two approvals of the first card count as one, the
  // rejection as one, the deferral and the approval on another channel as none, and hearing the
  // events again adds nothing.
  assert.deepEqual((await row())?.adoption, { accepted: 1, edited: 0, rejected: 1 });

  const promote = () => owner.post<AutomationView>(`${path}/${reply.id}/promote`);
  assert.equal((await promote()).status, 409);
  // The two decisions so far were too few, hence the 409. These make 301 accepted against one
  // rejected, yet the level still reads L1 afterwards: the numbers only permit a promotion, and
  // the owner's request carries it out.
  for (let count = 0; count < 300; count++) server.inside.roles.recordDecision(ann.assignment_id, reply.id, "accepted");
  assert.equal((await row())?.level, "L1");
  assert.equal((await dataOf(promote())).level, "L2");
  await dataOf(owner.post(`${path}/${reply.id}/demote`, { reason: "A complaint" }));
  assert.equal((await row())?.level, "L1");
});

test("the decision on a staged change counts for the action of its kind", async (t) => {
  const { server, brand } = await startOrg(t);
  const { roles, assignments } = server.inside.roles;
  const support = roles.require("dtc.support");
  const reprice = {
    id: "reprice",
    change_kind: "sample_price",
    risk_class: "medium",
    route_to: "role_holder",
  } as const;
  // Registers dtc.support again under its own id with one more action, before Ann is given the
  // role. The other actions stay in place, so a decision counted for the wrong one would appear in
  // the list at the end.
  roles.register({ ...support, actions: [...support.actions, { ...reprice, mandate: { caps: {} } }] });
  const ann = await server.addPerson({ role_id: support.id });
  await dataOf(ann.post("/v1/sample/changes"));
  const { id, deliveries } = brand().cards.list({ state: ["pending"] })[0] ?? assert.fail("no card");
  const decision_token = deliveries[0]?.decision_token ?? "";
  await brand().cards.decide(id, ann.person_id, { action: "approve", via: "workstation", decision_token });
  await server.advance(0);
  const states = Object.entries(assignments.require(ann.assignment_id).automation_state);
  assert.deepEqual(
    states.filter(([, { adoption }]) => adoption.accepted > 0).map(([action]) => action),
    ["reprice"],
  );
});

test("the role store itself keeps a brand's copy from every other brand", async (t) => {
  const { server, owner } = await startOrg(t);
  const { workspace_id, person_id } = await server.addBrand();
  await dataOf(owner.post("/v1/org/roles/dtc.support/copy"));
  const grant = { workspace_id, person_id, granted_by: person_id, role_id: "dtc.support-custom" };
  // The store is called directly, so the refusal cannot come from a check in the route.
  assert.throws(() => server.inside.roles.assignments.create(grant), { code: "not_found" });
});
