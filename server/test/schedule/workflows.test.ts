import assert from "node:assert/strict";
import { test } from "node:test";
import type { WorkflowView } from "@plenvaro/api/routes/schedule";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { schedule } from "../../src/schedule/feature.ts";
import { dataOf, startTestServer } from "../../src/testing/index.ts";
import { work } from "../../src/work/feature.ts";
import { decide } from "./kit.ts";

const def_id = "matter.follow_up";

test("a follow-up that is restarted in each of its waits ends done, with one card and one todo", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  // The brand and its work module are looked up on each call, so nothing obtained before a restart
  // is used after it.
  const brand = () => server.inside.brands.forWorkspace(owner.workspace_id);
  const desk = async () => (await brand().use(work)).work;
  const matter = (await desk()).createMatter({ kind: "project", title: "报价", participants: [owner.person_id] });
  const { id } = await dataOf(owner.post<WorkflowView>("/v1/workflows", { def_id, subject: `matter:${matter.id}` }));
  const cards = () => brand().cards.list({ kind: "workflow_step" });
  /** As if the process had died after making the step's card or todo, and before it stored that. */
  const crashInStep = async (): Promise<void> => {
    const { store } = (await server.inside.shared(schedule).open()).scheduler;
    // A waiting instance is put back to running with no wait. After the restart the step runs
    // again and has to find what it made the first time.
    for (const one of store.waitingInstances(owner.workspace_id)) {
      store.putInstance({ ...one, state: "running", waiting: undefined });
    }
    await server.restart();
    await server.advance(0);
  };

  await server.restart();
  // One millisecond before three days are over there is no card yet, and the next millisecond
  // brings it.
  await server.advance(3 * DAY_MS - 1);
  assert.deepEqual(cards(), []);
  await server.advance(1);
  await crashInStep();
  await server.restart();
  await decide(server, owner, cards()[0]?.id, "approve");
  await server.restart();
  await server.advance(0);
  await crashInStep();

  const todos = (await desk()).listTodos();
  assert.deepEqual(
    [cards().map(({ title }) => title), todos.map(({ title }) => title)],
    [["要不要跟进：报价"], ["跟进：报价"]],
  );
  (await desk()).updateTodo(todos[0]?.id ?? "", { status: "done" }, owner.person_id);
  await server.restart();
  await server.advance(0);
  const { state, history } = await dataOf(owner.get<WorkflowView>(`/v1/workflows/${id}`));
  assert.deepEqual([state, history.map(({ step_id }) => step_id)], ["done", ["wait", "ask", "follow_up"]]);
  assert.deepEqual(server.reports, []);
});

test("a workflow is a duplicate only while it runs for the same subject, and is its own brand's", async (t) => {
  const server = await startTestServer(t);
  const [{ owner }, member, elsewhere] = [server, await server.addPerson(), await server.addBrand()];
  const start = (subject: string, more = {}) => owner.post<WorkflowView>("/v1/workflows", { def_id, subject, ...more });
  await dataOf(start("order:1"));
  const { id, subject } = await dataOf(start("order:shop:2"));
  // The subject is split at its first colon only, so "order:shop:2" has the id "shop:2".
  assert.deepEqual(subject, { type: "order", id: "shop:2" });
  const answers = await Promise.all([
    start("order:shop:2"),
    start("order:"),
    start("order:3", { def_id: "unknown" }),
    start("matter:unseen"),
    elsewhere.get(`/v1/workflows/${id}`),
    member.patch(`/v1/workflows/${id}`, { action: "cancel" }),
  ]);
  // In order: already running for this subject, no id after the colon, no such definition, no such
  // matter, another brand's workflow, and a colleague who may not cancel it.
  assert.deepEqual(
    answers.map(({ status }) => status),
    [409, 400, 404, 404, 404, 403],
  );
  await dataOf(owner.patch(`/v1/workflows/${id}`, { action: "cancel" }));
  await dataOf(start("order:shop:2"));
  // Three runs count: "order:1" and "order:shop:2" twice, the cancelled one included. The refused
  // starts don't.
  assert.partialDeepStrictEqual(await dataOf(owner.get("/v1/catalog")), [{ id: `workflow:${def_id}`, runs_30d: 3 }]);
});
