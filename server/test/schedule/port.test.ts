/*
 * Drives scheduled tasks through the HTTP routes of a test server and checks who may create,
 * change, run and inherit them. The tests move the server's clock by hand: a decision on a card is
 * followed by an advance, so that its effect on the task has happened before the task is read
 * back. A restart in the middle shows that a state was stored and not just held in memory.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { DAY_MS, HOUR_MS } from "@plenvaro/contracts/durations";
import type { ScheduledTask } from "@plenvaro/schedule/scheduling";
import { defineFeature } from "../../src/assembly/feature.ts";
import { people } from "../../src/organizations/people/feature.ts";
import { dataOf, startTestServer } from "../../src/testing/index.ts";
import { titlesOf } from "../work/work-kit.ts";
import { AT_NINE, decide, setTask, taskOf } from "./kit.ts";

test("a task for another's position waits for their card, and asks again when it is changed", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const holder = await server.addPerson();
  const { id, state, approval } = await setTask(owner, "盘点", { assignment_id: holder.assignment_id });
  const path = `/v1/schedules/${id}`;
  assert.equal(state, "pending");
  // The waiting state has to outlast both a restart and a whole day. The fire count of 0 further
  // down shows that nothing ran in that day.
  await server.restart();
  await server.advance(DAY_MS);
  const attempts = [
    owner.patch(path, { action: "resume" }),
    owner.patch(path, { params: {} }),
    owner.post(`${path}/run`),
  ];
  // Resuming, editing and running by hand are refused with the same message. An attempt that
  // succeeded would have no error, and the empty string in its place fails the match.
  for (const { error } of await Promise.all(attempts)) assert.match(error?.message ?? "", /在等批准/);

  await decide(server, holder, approval, "approve");
  await server.advance(0);
  // The second round gives a run left over from the day of waiting a chance to show itself.
  await server.advance(0);
  assert.partialDeepStrictEqual(await taskOf(owner, id), { state: "active", fire_count: 0 });

  // The caller sends the waiting flag as false and gets it back as true: the server sets it, so
  // nobody can edit a task and wave the approval through in one request.
  const changed = await dataOf(owner.patch<ScheduledTask>(path, { params: { n: 1, awaiting_approval: false } }));
  assert.partialDeepStrictEqual(changed, { state: "paused", params: { n: 1, awaiting_approval: true } });
  assert.notEqual(changed.approval, approval);
  // The edit made a new card, so the decision has to name that one. Rejecting it cancels the task,
  // although its first form had been approved.
  await decide(server, holder, changed.approval, "reject");
  await server.advance(0);
  assert.equal((await taskOf(owner, id))?.state, "cancelled");
});

test("one approval starts only the later of two tasks of one title, and a pause after it outlasts a restart", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const holder = await server.addPerson();
  // The acknowledgement lets a second task with the same title be created beside the first.
  const again = { assignment_id: holder.assignment_id, duplicate_ack: { reason: "上一条的时间写错了" } };
  // The awaits in the list run one after the other, so the first task is surely the older one.
  const [first, second] = [await setTask(owner, "盘点", again), await setTask(owner, "盘点", again)];
  await decide(server, holder, second.approval, "approve");
  await server.advance(0);
  const states = async () => [(await taskOf(owner, first.id))?.state, (await taskOf(owner, second.id))?.state];
  assert.deepEqual(await states(), ["cancelled", "active"]);
  assert.equal(
    server.inside.brands.forWorkspace(owner.workspace_id).cards.get(first.approval ?? "")?.state,
    "withdrawn",
  );

  await dataOf(owner.patch(`/v1/schedules/${second.id}`, { action: "pause" }));
  // The approval is still on record when the server starts again. If it were applied a second
  // time, the paused task would become active.
  await server.restart();
  await server.advance(0);
  assert.deepEqual(await states(), ["cancelled", "paused"]);
});

test("a person steers only their own tasks, and names only handlers that are open to people", async (t) => {
  const closed = defineFeature({ name: "closed", handlers: { closed: { run: () => undefined } } });
  const server = await startTestServer(t, { features: [closed] });
  const [{ owner }, member, elsewhere] = [server, await server.addPerson(), await server.addBrand()];
  // The "official" entry is dropped from what a person sends, while the note beside it is kept.
  const { id, params } = await setTask(owner, "盘点", { params: { official: {}, note: "x" } });
  assert.deepEqual(params, { note: "x" });
  const create = (more: object) => member.post("/v1/schedules", { title: "别的事", trigger: AT_NINE, ...more });
  const answers = await Promise.all([
    member.delete(`/v1/schedules/${id}`),
    elsewhere.delete(`/v1/schedules/${id}`),
    member.get("/v1/schedules?scope=workspace"),
    create({ handler: "closed", effect: "read_only" }),
    create({ handler: "work.idle-todos" }),
    create({ assignment_id: elsewhere.assignment_id }),
  ]);
  // In order: a colleague's task is forbidden, another brand's task is not found, the list of the
  // whole workspace is forbidden, two handlers are refused, and a position in another brand is not
  // found.
  assert.deepEqual(
    answers.map(({ status }) => status),
    [403, 404, 403, 400, 400, 404],
  );
  // A refused request must leave no task behind.
  assert.deepEqual(await dataOf(member.get("/v1/schedules")), []);
});

test("a leaver's tasks go on with their successor", async (t) => {
  const server = await startTestServer(t);
  const [leaver, successor] = [await server.addPerson(), await server.addPerson()];
  const { id } = await setTask(leaver, "盘点");
  const { workspace_id, person_id } = leaver;
  const succession = { workspace_id, person_id, handover_to: successor.person_id };
  // The hook is optional. If no feature had filled it, the call would give undefined instead of 1,
  // the number of tasks handed over.
  assert.equal(await server.inside.shared(people).handOverScheduledTasks?.(succession), 1);
  assert.equal((await taskOf(successor, id))?.assignment_id, successor.assignment_id);
});

test("a person's calendar shows their own tasks, and none of the server's", async (t) => {
  const server = await startTestServer(t);
  await setTask(server.owner, "盘点");
  await setTask(await server.addPerson(), "写日报");
  await server.advance(20 * HOUR_MS);
  assert.deepEqual(await titlesOf(server.owner, "/v1/calendar?sources=scheduled_task"), ["盘点"]);
});
