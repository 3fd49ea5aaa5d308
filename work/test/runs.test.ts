/*
 * Checks how a matter starts agent runs, steers a live one with further messages and takes in a
 * finished one. The `startRun` and `steerRun` callbacks are replaced by small fakes that fail,
 * wait or hang. Order is the main concern: words are stored before anything else changes, and a
 * message waits for a start that is under way, but not for ever.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { ANN, OFFER_TO_BOB, setUp, START, todo } from "./kit.ts";

test("a run gets its line only when it has started, and puts no words in anybody's mouth", async () => {
  const { work, open } = setUp({
    startRun: async ({ brief }) => (brief === "fail" ? Promise.reject(new Error("no model")) : { run_id: "run_1" }),
  });
  const { id } = open("m");
  // Both runs are asked for before either is awaited, so the failure of the first must not take
  // the second with it.
  const [failed, started] = ["fail", "go"].map((brief) => work.run(id, { ...ANN, brief }));
  await assert.rejects(Promise.resolve(failed), /no model/);
  assert.deepEqual(await started, { run_id: "run_1" });
  // The failed start left no line. The other has the agent as its actor, and the brief isn't shown
  // as something that Ann said.
  assert.deepEqual(
    work.matterView(id).timeline.map(({ kind, text, actor, run_id }) => [kind, text, actor, run_id]),
    [["run", "AI 开始做这件事了", { kind: "agent", id: "asg_ann" }, "run_1"]],
  );
});

test("a matter that is being handed over takes no work, even where nothing runs agents", async () => {
  const { work, open } = setUp();
  const { id } = open("m", {}, { handoff: OFFER_TO_BOB });
  // The refusal names the person who has been offered the matter, so a caller can say whom it is
  // waiting for.
  const refusal = { code: "conflict", details: { reason: "handoff_pending", to: "bob" } };
  await assert.rejects(work.run(id, { ...ANN, brief: "go" }), refusal);
  await assert.rejects(work.say(id, { ...ANN, text: "go" }), refusal);
  // `say` has to check the offer before it stores the text, or a refused message would stay on the
  // timeline.
  assert.equal(work.store.countMatterEvents(id), 0);
  // With no `startRun` given, a run on a free matter is no error; it just returns no run id.
  assert.deepEqual(await work.run(open("free").id, { ...ANN, brief: "go" }), {});
});

test("of messages sent at once, the first starts a run and the others steer it", async () => {
  let isLive = false;
  const { work, open } = setUp({
    startRunGraceMs: 600_000,
    // Until the first start has finished there is nothing to steer. A message that didn't wait
    // would get undefined here and start a second run.
    steerRun: () => (isLive ? "inserted" : undefined),
    async startRun() {
      // Gives up one turn of the event loop, so the other two messages arrive while the start is
      // still pending.
      await setImmediate();
      isLive = true;
      return { run_id: "run_1" };
    },
  });
  const { id } = open("m", { ask: { at: START, quick: true } }, { status: "closed" });
  const said = await Promise.all(["1", "2", "3"].map((text) => work.say(id, { ...ANN, text })));
  assert.deepEqual(
    said.map(({ outcome }) => outcome),
    ["started", "inserted", "inserted"],
  );
  // The line of the run comes before "2", which shows that the later messages were held back until
  // the start was done.
  assert.deepEqual(
    work.matterView(id).timeline.map(({ text }) => text),
    ["1", "AI 开始做这件事了", "2", "3"],
  );
  // The matter began closed and quick, and an ordinary list leaves out quick questions. Being
  // found here means that the message both reopened and revealed it.
  assert.equal(work.listMatters({ status: ["open"] }).length, 1);
});

test("a start that hangs holds up the next message only for the grace period", async () => {
  // This start never settles, so the one-millisecond grace period is all that lets the next
  // message through.
  const { work, open } = setUp({ startRunGraceMs: 1, startRun: () => new Promise(() => {}), steerRun: () => "queued" });
  const { id } = open("m");
  // Not awaited, because the promise would never resolve.
  void work.run(id, { ...ANN, brief: "go" });
  assert.equal((await work.say(id, { ...ANN, text: "and this" })).outcome, "queued");
});

test("a completed run leaves its summary, ends its delegations and brings the matter back", () => {
  const { work, open, advance, events } = setUp({ summarize: ({ context }, added) => context.summary + added });
  const { id: matter_id } = open("m", {}, { archived_at: START });
  for (const run_id of ["run_1", "run_9"]) {
    work.store.putTodo(todo(run_id, { matter_id, delegate: { assignment_id: "a", run_id, state: "running" } }));
  }
  advance(1);
  work.onRunCompleted({ matter_id, run_id: "run_1", summary: "a", session_ref: "s" });
  const { context, archived_at } = work.onRunCompleted({ matter_id, run_id: "run_2", summary: "b" });
  assert.deepEqual(
    [context.summary, context.session_ref, context.last_activity, archived_at],
    ["ab", "s", work.now(), undefined],
  );
  assert.deepEqual(
    work.matterView(matter_id).todos.map(({ status, delegate }) => [status, delegate?.state]),
    [
      ["open", "done"],
      ["open", "running"],
    ],
  );
  // The first completion brought the matter back, so the second has nothing to undo and adds no
  // event.
  assert.deepEqual(
    events.map(({ actor, payload }) => [actor.id, payload]),
    [["runtime", { by: "activity" }]],
  );
});

test("words that can't be stored leave no event of what they would have changed", async (context) => {
  const { work, open, events } = setUp();
  const { id } = open("m", { ask: { at: START, quick: true } });
  // The store fails at the moment when the message would be written. The mock belongs to the
  // test's context and is taken off when the test ends.
  context.mock.method(work.store, "appendMatterEvent", () => assert.fail("disk full"));
  await assert.rejects(work.say(id, { ...ANN, text: "go" }), /disk full/);
  // The quick flag is still set and nothing was emitted, so the message has to be stored before
  // the matter is revealed.
  assert.deepEqual([work.requireMatter(id).ask?.quick, events], [true, []]);
});
