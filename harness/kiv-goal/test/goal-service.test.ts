/*
 * Tests the goal service on a session log without a driver, so that only the calls in the tests
 * change a goal. The first test leads one session through the phases by way of the service. The
 * second goes around the service and appends "goal/change" events itself, to see what the fold
 * makes of them.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import { startHarness } from "@quorvane-ai/kiv-agent-loop/testing";
import { type GoalChange, GoalService } from "../src/index.ts";

async function start(t: TestContext) {
  const { root, createAgent } = await startHarness(t, { prepare: (root) => root.plugin(GoalService) });
  return { root, goals: root.goals, createAgent, agent: await createAgent() };
}

test("a goal goes through its phases, and a refusal appends nothing", async (t) => {
  const { root, goals, agent } = await start(t);
  const activations: unknown[] = [];
  root.on("goal/activation-changed", ({ goal }) => activations.push(goal?.activation));
  const refuses = (code: string, mutate: () => unknown): void => {
    // An unchanged seq shows that the refused call appended no event of any type.
    const { seq } = agent.session;
    assert.throws(mutate, { code });
    assert.equal(agent.session.seq, seq);
  };
  refuses("GOAL_INVALID_OBJECTIVE", () => goals.create(agent, { objective: " " }));
  const created = goals.create(agent, { objective: " Ship " });
  assert.deepEqual([created.objective, created.maxGoalRounds], ["Ship", 20]);
  refuses("GOAL_ALREADY_EXISTS", () => goals.create(agent, { objective: "More" }));
  // resume accepts an active goal only while it is disarmed, and create has armed this one.
  refuses("GOAL_INVALID_TRANSITION", () => goals.resume(agent, created));
  refuses("GOAL_INVALID_EDIT", () => goals.edit(agent, created, {}));
  refuses("GOAL_INVALID_MAX_ROUNDS", () => goals.edit(agent, created, { maxGoalRounds: 0 }));
  refuses("GOAL_INVALID_BLOCK_REASON", () => goals.block(agent, created, { code: "no_key", message: "x" }));

  // A clock that is set back.
  t.mock.method(Date, "now", () => created.updatedAt - 1000);
  const blocked = goals.block(agent, created, { code: "no-key", message: " No key. " });
  assert.deepEqual(goals.get(agent)?.blockedReason, { code: "no-key", message: "No key." });
  // created still names revision 1, and the block has made it 2.
  refuses("GOAL_STALE_REVISION", () => goals.resume(agent, created));
  refuses("GOAL_INVALID_TRANSITION", () => goals.pause(agent, blocked));
  const resumed = goals.resume(agent, blocked);
  assert.equal("blockedReason" in resumed, false);
  goals.complete(agent, resumed);
  // The complete goal needs no clear first.
  const next = goals.create(agent, { objective: "More" });
  assert.deepEqual(goals.clear(agent, next), { id: next.id, revision: 2 });
  refuses("GOAL_NOT_FOUND", () => goals.pause(agent, next));
  // Create, block, resume, complete, create and clear each switch once. The last is undefined
  // because no goal is left to report on.
  assert.deepEqual(activations, ["armed", "disarmed", "armed", "disarmed", "armed", undefined]);
});

test("somebody else's change disarms, and one that doesn't fit fails the goal for good", async (t) => {
  const { goals, createAgent } = await start(t);
  // Each case has overrides for the change, overrides for its goal and the expected failure.
  // Without overrides the change is an edit from revision 1 to 2, which folds and merely disarms.
  const cases: [object, object, RegExp | undefined][] = [
    [{}, {}, undefined],
    [{ operation: "create" }, { revision: 1 }, /requires a fresh active revision-one goal/],
    [{}, { revision: 3 }, /goal edit is no valid transition/],
    [{ kind: "other" }, {}, /has an invalid kind/],
    [{ operation: "block" }, { phase: "blocked" }, /must have exactly blockedReason,id,maxGoalRounds/],
  ];
  for (const [members, snapshot, failure] of cases) {
    // A failure stays with its session, so each case needs a new one.
    const agent = await createAgent();
    // The view is taken apart because a stored goal must not carry the activation, and the history
    // belongs beside the goal.
    const { activation: _, roundsStarted, createdAt, updatedAt, ...goal } = goals.create(agent, { objective: "Ship" });
    const change = { kind: "goal/change", version: 1, operation: "edit", roundsStarted, createdAt, updatedAt };
    const data = { ...change, goal: { ...goal, revision: 2, ...snapshot }, ...members };
    agent.session.append("goal/change", data as GoalChange);
    // create reads the state before it looks for an existing goal, so the failure of the fold is
    // what it throws.
    if (failure) assert.throws(() => goals.create(agent, { objective: "Again" }), failure);
    else assert.equal(goals.get(agent)?.activation, "disarmed");
  }
});
