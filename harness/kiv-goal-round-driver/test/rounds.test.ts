/*
 * Runs the round driver on scripted model replies and checks which rounds it starts, where the
 * goal ends up and what text the model receives. Each test builds its own harness with start and
 * calls pursue, which creates the goal and waits until neither the agent nor the driver has work
 * left. Listeners have to be registered before pursue, because the rounds run inside that call.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import { agentEvents } from "@quorvane-ai/kiv-agent";
import { type HarnessParts, requestTexts, say, startHarness } from "@quorvane-ai/kiv-agent-loop/testing";
import { GoalService } from "@quorvane-ai/kiv-goal";
import type { ScriptedCall } from "@quorvane-ai/kiv-llm";
import * as driver from "../src/index.ts";

const OK = { text: "Progress." };

async function start(t: TestContext, parts: HarnessParts) {
  const harness = await startHarness(t, parts);
  const { root } = harness;
  // Both plugins are awaited so that root.goals is there when it is read below and the driver runs
  // before an agent exists.
  await root.plugin(GoalService);
  await root.plugin(driver);
  const agent = await harness.createAgent();
  const { goals } = root;
  const current = () => goals.get(agent) ?? assert.fail("there is no goal");
  /** Sets a goal of three rounds, and tells where it stands once nothing happens any more. */
  const pursue = async (): Promise<string> => {
    goals.create(agent, { objective: "Ship", maxGoalRounds: 3 });
    // An idle agent alone doesn't prove the end, since pending work may still start a round. Each
    // pass collects that work, waits for it and looks again, until there is none and the agent is
    // still idle.
    for (;;) {
      await agent.whenIdle();
      const work: PromiseLike<unknown>[] = [];
      agentEvents(root, agent).emit("agent/pending-work", { waitUntil: (pending) => void work.push(pending) });
      if (work.length === 0 && agent.status === "idle") break;
      await Promise.all(work);
    }
    const { phase, activation, roundsStarted, blockedReason } = current();
    // A goal without a blockedReason joins as an empty last part, and trim removes the space
    // before it.
    return [phase, activation, roundsStarted, blockedReason?.code].join(" ").trim();
  };
  return { ...harness, agent, goals, current, pursue };
}

test("how a round ends decides whether there is another", async (t) => {
  // An outcome reads phase, activation, rounds started and block code. A round that fails still
  // counts: the error comes in round 2, so the second case ends with 2.
  const cases: [ScriptedCall[], string][] = [
    [[OK, OK, OK], "blocked disarmed 3 round-limit"],
    [[OK, new Error("wrong key")], "active disarmed 2"],
    [[{ text: "Cut", finish: { kind: "max-tokens" } }], "active disarmed 1"],
    [[{ toolCalls: [{ name: "cancel", arguments: {} }] }], "paused disarmed 1"],
  ];
  for (const [script, outcome] of cases) {
    const { pursue, adapter } = await start(t, { script, tools: { cancel: (e) => e.agent?.cancel({ kind: "user" }) } });
    assert.equal(await pursue(), outcome);
    assert.equal(adapter.requests.length, script.length);
  }
});

test("a person's message goes before a round that is still queued, and no context is lost", async (t) => {
  // Four replies for three rounds, because the first one answers the person's message.
  const { root, agent, adapter, pursue } = await start(t, { script: [OK, OK, OK, OK] });
  const stop = root.on("agent/status", () => {
    void stop();
    agent.inject(say("Context", "notes"));
    agent.followup(say("Wait"));
  });
  assert.equal(await pursue(), "blocked disarmed 3 round-limit");
  assert.deepEqual(requestTexts(adapter, 0).slice(-2), ["user: Context", "user: Wait"]);
  assert.match(requestTexts(adapter, 1).at(-1) ?? "", /Objective: "Ship"\nRound: 1\/3/);
});

test("an edit while a round begins never leaves a round of the old revision in the log", async (t) => {
  const { root, agent, adapter, goals, current, pursue, warnings } = await start(t, { script: [OK, OK, OK] });
  root.on("agent/pre-step", (_, next) => {
    // The edit raises the revision to 2, so the condition holds only once.
    if (current().revision === 1) goals.edit(agent, current(), { objective: "Sail" });
    return next();
  });
  const refusals: unknown[] = [];
  root.on("session/event", (session, { type }) => {
    if (type !== "step/start") return;
    // Promise.try turns the synchronous throw of pause into a rejection, which is kept as text
    // instead of failing the listener.
    session.whenAppendable(() => refusals.push(Promise.try(() => goals.pause(agent, current())).catch(String)));
  });
  assert.equal(await pursue(), "blocked disarmed 3 round-limit");
  assert.match(requestTexts(adapter, 0).at(-1) ?? "", /"Sail"\nRound: 1\/3/);
  assert.match(String(await refusals[0]), /a goal round is starting/);
  assert.deepEqual(warnings, []);
});

test("a log that can't be stored gets no round", async (t) => {
  const { root, pursue, warnings } = await start(t, {});
  const stop = root.on("session/flush", () => assert.fail("disk full"));
  // The flush fails before a round is counted, so the goal stays active with 0 rounds and is
  // merely disarmed.
  assert.equal(await pursue(), "active disarmed 0");
  assert.match(warnings.join(), /driver failed for agent "s0".*disk full/);
  await stop();
});
