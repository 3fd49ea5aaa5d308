import assert from "node:assert/strict";
import { once } from "node:events";
import { request as startRequest, type IncomingMessage } from "node:http";
import { test } from "node:test";
import type { PolicyProposalView, PolicyView } from "@plenvaro/api";
import { UNCLAIMED_OWNER } from "@plenvaro/work";
import { people } from "../../src/organizations/people/feature.ts";
import { dataOf, startTestServer } from "../../src/testing/index.ts";
import { work } from "../../src/work/feature.ts";
import { decide } from "../cards/card-kit.ts";
import {
  approveAfterAll,
  assertRefused,
  brandOf,
  decideCard,
  eventsOf,
  invite,
  queueOf,
  setMode,
} from "./people-kit.ts";

test("a peer leaves: her todos return to the pool, her matters stay in sight, and her connections go", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const mei = await server.addPerson({ name: "Mei" });
  const connection = { workspace_id: owner.workspace_id, id: "con_1", label: "Mail" };
  // The connections slot is replaced by a stub, so the one connection and the count of 1 further
  // down come from here and not from a real account.
  server.inside.shared(people).connections = {
    personalConnections: async () => [connection],
    disconnectPersonal: async () => 1,
  };
  const desk = (await brandOf(server).use(work)).work;
  const todo = desk.createTodo({ title: "Call back", owner: mei.person_id, source: "manual" });
  const matter = desk.createMatter({ kind: "project", title: "Hers alone", participants: [mei.person_id] });
  const preview = () => dataOf(owner.get(`/v1/org/members/${mei.person_id}/remove-preview`));

  setMode(server, "company");
  // In company mode the preview is empty although the stub still offers a connection; the same
  // call under peers lists it.
  assert.deepEqual(await preview(), { personal_connections: [] });
  await assertRefused(mei.post("/v1/org/leave"), "conflict", "公司模式里离开要走离职，找管理员办");
  setMode(server, "peers");
  assert.deepEqual(await preview(), { personal_connections: [connection] });
  await assertRefused(owner.post("/v1/org/leave"), "conflict", "你是发起人，先把发起人交给同事再退出");

  await dataOf(mei.post(`/v1/handoffs/todo/${todo.id}/offer`, { to: owner.person_id }));
  assert.equal((await queueOf(owner)).length, 1);

  assert.deepEqual(await dataOf(mei.post("/v1/org/leave")), { revoked_assignments: 1, returned: 1, disconnected: 1 });
  assert.equal(desk.requireTodo(todo.id).owner, UNCLAIMED_OWNER);
  assert.deepEqual(await queueOf(owner), []);
  // Mei was the sole participant, so without special care nobody would be able to open this matter
  // after she left.
  assert.equal((await owner.get(`/v1/matters/${matter.id}`)).status, 200);
  await assertRefused(mei.get("/v1/me"), "unauthenticated");
});

test("the owner role is handed over once, and nothing takes the last one away", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const mei = await server.addPerson({ name: "Mei" });
  const transfer = (person_id: string) => owner.post<{ already: boolean }>("/v1/org/owner-transfer", { person_id });
  setMode(server, "peers");

  await assertRefused(transfer("per_unknown"), "not_found", "这个人还不是本工作区的成员，先邀请他加入");
  await assertRefused(mei.post("/v1/org/owner-transfer", { person_id: mei.person_id }), "forbidden");
  assert.equal((await dataOf(transfer(mei.person_id))).already, false);
  // Repeating the transfer succeeds and says so through the flag, but must not record a second
  // event.
  assert.equal((await dataOf(transfer(mei.person_id))).already, true);
  assert.equal(eventsOf(server, "owner.transferred").length, 1);
  await assertRefused(mei.delete(`/v1/org/members/${owner.person_id}`), "conflict");

  // The transfer gave Mei the role without taking the owner's own assignment away. Revoking that
  // one here makes Mei the last owner.
  await dataOf(owner.post(`/v1/org/assignments/${owner.assignment_id}/revoke`));
  const path = `/v1/org/members/${mei.person_id}`;
  // The three ways out are all called while the array is built, before the loop awaits the first,
  // and each must stop at the same rule.
  for (const request of [mei.post("/v1/org/leave"), mei.delete(path), mei.post(`${path}/offboard`)]) {
    await assertRefused(request, "conflict", "这是最后一位负责人，先在「公司」页转交给别人，再卸下自己的");
  }
  assert.equal((await mei.get("/v1/org/invitations")).status, 200);
});

test("a removed owner's open invitations go with her, and a failing disconnect doesn't stop the removal", async (t) => {
  const server = await startTestServer(t);
  const mei = await server.addPerson({ role_id: "common.owner" });
  setMode(server, "peers");
  // The promise is made inside the function, so it rejects when the server calls it; one made up
  // front would reject with nobody handling it.
  const failure = () => Promise.reject(new Error("down"));
  server.inside.shared(people).connections = { personalConnections: failure, disconnectPersonal: failure };
  const { token } = await invite(mei, { email: "back-door@example.com", position_id: "owner" });

  // The answer has no disconnected count, since the strict comparison would fail on an extra key.
  // The failure shows up in the server's reports instead.
  assert.deepEqual(await dataOf(server.owner.delete(`/v1/org/members/${mei.person_id}`)), { revoked_assignments: 1 });
  await assertRefused(server.stranger.post("/v1/invitations/accept", { token }), "not_found");
  assert.equal(server.reports.length, 1);
});

test("a request that an owner began and held back does nothing once she is removed", async (t) => {
  const server = await startTestServer(t);
  const mei = await server.addPerson({ role_id: "common.owner" });
  const pal = await server.addPerson();
  const content = JSON.stringify({ person_id: pal.person_id });
  // With this Expect header Node sends the headers at once and holds the body until told to go on.
  // That leaves the request open while Mei is removed. The content is plain ASCII, so its string
  // length equals its byte length.
  const headers = { ...mei.headers, "content-length": content.length, expect: "100-continue" };
  const held = startRequest(`${server.url}/v1/org/owner-transfer`, { method: "POST", headers, agent: false });
  await once(held, "continue");

  await dataOf(server.owner.delete(`/v1/org/members/${mei.person_id}`));
  // Sending the body now must end in 401 without a transfer event: her rights have to count when
  // the request acts, not when it began. Resuming the answer drains it so that the connection can
  // finish.
  const [answer] = (await once(held.end(content), "response")) as [IncomingMessage];
  assert.deepEqual([answer.resume().statusCode, eventsOf(server, "owner.transferred")], [401, []]);
});

test("the policy changes only as it was approved, and the last change can be undone", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const policy = () => dataOf(owner.get<PolicyView>("/v1/org/policy"));
  const propose = (change: object) => dataOf(owner.post<PolicyProposalView>("/v1/org/policy/proposals", change));
  const undo = ({ id }: PolicyProposalView) => owner.post(`/v1/org/policy/proposals/${id}/undo`);
  const initial = await policy();
  const change = { global_caps: { max_amount: 50 }, separation_of_duties: ["refund"] };

  const peer = await server.addPerson();
  setMode(server, "peers");

  await assertRefused(peer.post("/v1/org/policy/proposals", change), "forbidden");
  // Three decisions that must not change anything: a plain rejection, an approval that picks the
  // old state, and an edit whose global_caps is a number instead of an object. None of them leaves
  // something to undo.
  for (const decision of [
    { action: "reject" },
    { action: "approve", selected_option_id: "before" },
    { action: "approve_edited", edited_payload: { after: { global_caps: 7 } } },
  ]) {
    const refused = await propose(change);
    assert.deepEqual(await queueOf(peer), [], "she could edit it into any policy");
    await decideCard(server, owner, decision);
    assert.deepEqual(await policy(), initial);
    await assertRefused(undo(refused), "conflict");
  }

  const first = await propose(change);
  assert.deepEqual(await policy(), initial);
  // The restart comes between proposal and approval, so the pending change has to be read back
  // from storage.
  await server.restart();
  await approveAfterAll(server);
  assert.deepEqual(await policy(), { ...initial, ...change });

  const second = await propose({ separation_of_duties: [] });
  // The proposal carries the whole resulting policy: the cap of 50 comes from the first change,
  // and the emptied list of duties is dropped rather than kept as an empty array.
  assert.deepEqual(second.after, { workspace_id: owner.workspace_id, mandates: {}, global_caps: change.global_caps });
  await decideCard(server, owner, {
    action: "approve_edited",
    edited_payload: { after: { ...second.after, global_caps: { max_amount: 20 } } },
  });
  assert.deepEqual(await policy(), { ...initial, global_caps: { max_amount: 20 } });
  // The second change now lies on top of the first, and undo reaches no further back than the
  // latest one.
  await assertRefused(undo(first), "conflict");
  await dataOf(undo(second));
  assert.deepEqual(await policy(), { ...initial, ...change });
});

test("undoing a policy change restores what it replaced, not what held when it was proposed", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const propose = (max_amount: number) =>
    dataOf(owner.post<PolicyProposalView>("/v1/org/policy/proposals", { global_caps: { max_amount } }));
  // Both are proposed while the initial policy still holds, so the second one's starting point
  // knows nothing of the cap of 50.
  const [first, second] = [await propose(50), await propose(20)];
  for (const { id } of [first, second]) {
    await dataOf(decide(owner, id));
    await server.advance(0);
  }
  // Approved in order, 20 replaced 50. Undo must therefore give 50; going back to the state at the
  // time of the proposal would lose the first change as well.
  await dataOf(owner.post(`/v1/org/policy/proposals/${second.id}/undo`));
  assert.deepEqual((await dataOf(owner.get<PolicyView>("/v1/org/policy"))).global_caps, { max_amount: 50 });
});
