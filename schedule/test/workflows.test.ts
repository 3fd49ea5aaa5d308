/*
 * Drives the workflow engine through its public calls, with a store in memory and a clock that
 * moves only when a test says so. Each test starts an instance, then sends events or ticks and
 * compares what the engine returns: the instances that the call moved. An empty list therefore
 * means that the event or the time concerned nobody.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { DAY_MS } from "../src/index.ts";
import {
  createWorkflowEngine,
  MemoryScheduleStore,
  type WorkflowDefinition,
  type WorkflowEvent,
  type WorkflowStep,
} from "../src/scheduling.ts";

const day = (days: number): string => new Date(Date.UTC(2026, 2, 2) + days * DAY_MS).toISOString();
const ASK: WorkflowStep = { id: "ask", kind: "approval", params: {} };
const SLEEP: WorkflowStep = { id: "sleep", kind: "sleep", params: { days: 2 } };

/**
 * Every call builds a new engine, store and clock, so no instance or withdrawn card passes from
 * one test to another.
 */
function setUp() {
  let now = day(0);
  const withdrawn: string[] = [];
  const store = new MemoryScheduleStore();
  const engine = createWorkflowEngine({
    store,
    clock: { now: () => now },
    definitions: [],
    emit: () => undefined,
    people: {
      // The card is named after the last part of the key, so a step that asks again under the same
      // key gets the same card, and a test can see it.
      askApproval: async ({ key }) => `card ${key.split(":").at(-1)}`,
      assignTask: async () => "todo",
      withdrawApproval: async (_instance, id) => void withdrawn.push(id),
    },
  });
  const start = (steps: WorkflowStep[], more: Partial<WorkflowDefinition> = {}) =>
    engine.start(
      { id: "d", version: "1", name: "D", steps, ...more },
      { type: "matter", id: "m1" },
      { workspace_id: "a" },
    );
  // What a test passes in `more` replaces the defaults, the workspace included.
  const send = async (type: string, more: Partial<WorkflowEvent> = {}) =>
    (await engine.broadcast({ workspace_id: "a", type, payload: {}, ...more })).map(({ state }) => state);
  // The assignment moves the clock before the engine runs, so the time passed to `tick` and the
  // one that `clock.now` gives agree.
  return { store, engine, start, send, withdrawn, tick: (days: number) => engine.tick((now = day(days))) };
}

test("only a decision on its own card moves an approval wait, and a deferral doesn't", async () => {
  // A decision names its card in the payload, an expiry in the subject. The empty lists cover a
  // deferral, another card, a missing id and another workspace.
  const cases: [string, Partial<WorkflowEvent>, string[]][] = [
    ["approval.decided", { payload: { approval_id: "card 0", action: "approve_edited" } }, ["done"]],
    ["approval.decided", { payload: { approval_id: "card 0", action: "reject" } }, ["failed"]],
    ["approval.decided", { payload: { approval_id: "card 0", action: "defer" } }, []],
    ["approval.decided", { payload: { approval_id: "another", action: "approve" } }, []],
    ["approval.decided", { payload: { action: "approve" } }, []],
    ["approval.decided", { payload: { approval_id: "card 0", action: "approve" }, workspace_id: "b" }, []],
    ["approval.expired", { subject: { type: "approval", id: "card 0" } }, ["failed"]],
    ["approval.expired", { subject: { type: "approval", id: "another" } }, []],
  ];
  for (const [type, event, states] of cases) {
    // A decided instance has ended, so each case needs its own.
    const { start, send } = setUp();
    await start([ASK]);
    assert.deepEqual(await send(type, event), states, JSON.stringify(event));
  }
});

test("a human task needs its id", async () => {
  const { start, send } = setUp();
  await start([{ id: "do", kind: "human_task", params: {} }]);
  // The event without an id leaves the wait in place, so the next line can still end it.
  assert.deepEqual(await send("human_task.done"), []);
  assert.deepEqual(await send("human_task.done", { payload: { human_task_id: "todo" } }), ["done"]);
});

test("a wait that times out is retried as the step says, and then fails", async () => {
  const { start, tick } = setUp();
  // The first try counts among the two. It waits from day 0 to day 3, the retry is due on day 4,
  // and the second wait ends on day 7 with no attempt left.
  const retry = { max_attempts: 2, delay_ms: DAY_MS };
  await start([{ id: "reply", kind: "wait_event", params: { event: "mail.in", timeout_days: 3 }, retry }]);
  assert.deepEqual(await tick(2), []);
  assert.partialDeepStrictEqual(await tick(3), [{ waiting: { reason: "retry", until: day(4) } }]);
  assert.partialDeepStrictEqual(await tick(4), [{ waiting: { reason: "event", until: day(7) } }]);
  const error = { code: "timeout", message: "等 mail.in 超时" };
  assert.partialDeepStrictEqual(await tick(7), [{ state: "failed", attempts: { reply: 2 }, error }]);
});

test("stop_on ends an instance and withdraws its card, but not for another subject of its type", async () => {
  const { start, send, withdrawn } = setUp();
  await start([ASK], { stop_on: ["matter.closed"] });
  assert.deepEqual(await send("matter.closed", { subject: { type: "matter", id: "m2" } }), []);
  assert.deepEqual(await send("matter.closed", { subject: { type: "matter", id: "m1" } }), ["cancelled"]);
  assert.deepEqual(withdrawn, ["card 0"]);
});

test("a paused instance sleeps on until it is resumed, by the steps that it started with", async () => {
  const { engine, start, tick } = setUp();
  const steps = [SLEEP];
  const { id } = await start(steps);
  // The caller's array changes after the start. If the engine read it again, the instance would go
  // on to an approval instead of ending as done.
  steps.push(ASK);
  await assert.rejects(engine.resume(id), /不是暂停中/);
  await engine.pause(id);
  // The sleep is due on day 2, but a paused instance isn't woken. The tick of day 3 ends it, and
  // that is the time recorded.
  assert.deepEqual(await tick(2), []);
  await engine.resume(id);
  assert.partialDeepStrictEqual(await tick(3), [{ state: "done", history: [{ result: { slept_until: day(3) } }] }]);
});

test("an instance that a crash left between two steps goes on under the same key", async () => {
  const { store, start, tick } = setUp();
  // Overwrites the stored instance with one that is running but waits for nothing. The tick at an
  // unchanged time has to pick it up and reach the same card.
  store.putInstance({ ...(await start([ASK])), state: "running", waiting: undefined });
  assert.partialDeepStrictEqual(await tick(0), [{ waiting: { approval_id: "card 0" } }]);
});

test("a definition with a mistake starts nothing", async () => {
  const { engine, start } = setUp();
  await assert.rejects(start([]), /没有步骤：d/);
  await assert.rejects(start([ASK, { ...SLEEP, params: {} }]), /ms \/ days \/ until/);
  await assert.rejects(start([{ id: "w", kind: "wait_event", params: {} }]), /要给 event/);
  // In the second definition the step before the faulty one is sound, and still no instance is
  // left behind.
  assert.deepEqual(engine.list({ workspace_id: "a" }), []);
});
