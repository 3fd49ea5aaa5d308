import assert from "node:assert/strict";
import { test } from "node:test";
import { addModelSource, dataOf, startChildServer, startTestServer, until } from "@plenvaro/server/testing";
import type { Todo } from "@plenvaro/work";
import { Hold } from "@quorvane-ai/kiv-llm-client/testing";
import { liveOf, startWithModel } from "../runs/run-kit.ts";
import { addTodo, DAY_MS, openMatter, refusalOf, titlesOf } from "./work-kit.ts";

test("somebody else's todo is not found, and no todo is a way into their matter", async (context) => {
  const server = await startTestServer(context);
  const { owner } = server;
  const ann = await server.addPerson();
  const matter_id = await openMatter(ann, "Ann's");
  const path = `/v1/todos/${(await addTodo(ann, "t", { matter_id })).id}`;
  const answers = await Promise.all([
    owner.get(path),
    owner.patch(path, { status: "done" }),
    ...["split", "delegate", "undelegate", "transfer", "collaborators", "claim"].map((verb) =>
      owner.post(`${path}/${verb}`, { children: [], to: owner.person_id, person_id: owner.person_id }),
    ),
    owner.post("/v1/todos", { title: "x", matter_id }),
    owner.post("/v1/todos/pool", { title: "x", matter_id }),
  ]);
  assert.deepEqual(new Set(answers.map(({ status }) => status)), new Set([404]));

  await dataOf(ann.post(`${path}/collaborators`, { person_id: owner.person_id }));
  assert.equal((await dataOf(owner.patch<Todo>(path, { status: "done" }))).status, "done");
  assert.deepEqual([await titlesOf(ann, "/v1/todos"), await titlesOf(ann, "/v1/todos?status=,done")], [[], ["t"]]);
  // One unknown status refuses the whole list, and the details name that one value, not the valid
  // `done` beside it.
  assert.deepEqual((await ann.get("/v1/todos?status=done,late")).error?.details, { value: "late" });
  const { token } = server.inside.identity.issue("runtime", ann.person_id, ann.workspace_id, 60_000);
  assert.equal((await ann.with({ authorization: `Bearer ${token}` }).patch(path, { status: "open" })).status, 403);
});

test("a todo like a colleague's is refused until a reason is given, and names only work that one may open", async (context) => {
  const server = await startTestServer(context);
  const ann = await server.addPerson({ name: "Ann" });
  const { id, title } = await addTodo(ann, "联系供应商确认新交期");
  const candidates = async () => {
    const { error } = await server.owner.post("/v1/todos", { title: "联系供应商确认交期" });
    return (error?.details as { candidates: object[] } | undefined)?.candidates;
  };
  const { person_id: owner } = ann;
  const unnamed = { owner, owner_label: "Ann", item_kind: "todo", keys: ["semantic"], reason: "说的是同一件事" };
  assert.deepEqual(await candidates(), [unnamed]);
  await dataOf(ann.post(`/v1/todos/${id}/collaborators`, { person_id: server.owner.person_id }));
  assert.deepEqual(await candidates(), [{ ...unnamed, id, title }]);
  // The title that was refused twice goes through with a reason.
  await addTodo(server.owner, "联系供应商确认交期", { distinct_reason: "另一家" });
});

test("the first to claim gets a todo, and the daily sweep takes it back when it lies idle", async (context) => {
  const server = await startTestServer(context);
  const { owner } = server;
  const pool = (title: string) => dataOf(owner.post<Todo>("/v1/todos/pool", { title }));
  assert.equal((await pool("alone")).owner, owner.person_id);
  const ann = await server.addPerson();
  const path = `/v1/todos/${(await pool("盘点")).id}`;
  await dataOf(ann.post(`${path}/claim`));
  assert.deepEqual(await refusalOf(owner.post(`${path}/claim`)), [409, "already_claimed"]);
  await server.advance(5 * DAY_MS);
  assert.deepEqual(await titlesOf(ann, "/v1/todos"), ["盘点"]);
  await server.advance(5 * DAY_MS);
  assert.ok((await titlesOf(ann, "/v1/todos/pool")).includes("盘点"));
});

test("taking a todo back from the agent stops its run", async (context) => {
  const hold = new Hold();
  const { owner } = await startWithModel(context, [hold.before({ text: "late" })]);
  const path = `/v1/todos/${(await addTodo(owner, "写周报")).id}`;
  const { matter_id = "" } = await dataOf(owner.post<Todo>(`${path}/delegate`));
  // Makes sure that the run is waiting for the model, so that undelegate meets a live run and not
  // one that has yet to begin.
  await hold.reached;
  const { status, delegate } = await dataOf(owner.post<Todo>(`${path}/undelegate`));
  assert.deepEqual([status, delegate?.state, await liveOf(owner, matter_id)], ["open", "cancelled", null]);
  // Let go only after the checks, so the late answer can't be what ended the run.
  hold.release();
});

test("a todo whose run fails or is cut off by a kill is its owner's again", async (context) => {
  const server = await startChildServer(context);
  const { owner } = server;
  const path = `/v1/todos/${(await addTodo(owner, "写周报")).id}`;
  const isBack = async () => {
    const { status, delegate } = await dataOf(owner.get<Todo>(path));
    return status === "open" && delegate?.state === "failed";
  };
  // There is no model yet.
  await dataOf(owner.post(`${path}/delegate`));
  // The delegation is accepted before the run fails, so the outcome has to be polled for.
  await until(isBack);

  const hold = new Hold();
  await addModelSource(context, owner, { answers: [hold.before({ text: "late" })] });
  await dataOf(owner.post(`${path}/delegate`));
  await hold.reached;
  await server.kill();
  hold.release();
  await server.restart();
  await until(isBack);
});

test("todos are paged, so that the latest of many can be reached", async (context) => {
  const { owner } = await startTestServer(context);
  // The awaits in the array run one after another, which fixes the order a, b, c. After b only c
  // is left, although the limit would allow two.
  const [, second] = [await addTodo(owner, "a"), await addTodo(owner, "b"), await addTodo(owner, "c")];
  assert.deepEqual(await titlesOf(owner, `/v1/todos?limit=2&after_id=${second.id}`), ["c"]);
});
