/*
 * Runs a real registry in a fresh context with partly filled agents, and checks how agents enter,
 * are announced and leave, whom their events reach, and on whose behalf work runs. The helpers
 * supply the registry, its collected log lines and the agents; most tests record what happens in
 * an array and compare its exact order.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import { format } from "node:util";
import { SessionId } from "@quorvane-ai/kiv-brand";
import { createScope } from "@quorvane-ai/kiv-scope";
import { Context } from "@quorvane-ai/trellon";
import { type Agent, agentEvents, AgentRegistry } from "../src/index.ts";

async function startRegistry(t: TestContext): Promise<{ root: Context; agents: AgentRegistry; warnings: string[] }> {
  const root = new Context();
  const warnings: string[] = [];
  const record = (message: unknown, ...values: unknown[]): void => void warnings.push(format(message, ...values));
  // Every level goes into one array, so an exact comparison of the warnings also shows that
  // nothing else was logged. It is set before the plugin starts.
  root.logger = { debug: record, info: record, warn: record, error: record };
  t.after(() => root.fiber.dispose());
  await root.plugin(AgentRegistry);
  return { root, agents: root.agents, warnings };
}

/**
 * Both ids are the same because enter refuses an agent whose id differs from its session's.
 * Members not given are simply absent, despite the cast.
 */
function agentOf(id: string, members: Partial<Agent> = {}): Agent {
  return { id: SessionId(id), session: { id: SessionId(id) }, ...members } as Agent;
}

test("an agent is told of before it is gone, and gone only once", async (t) => {
  const { root, agents, warnings } = await startRegistry(t);
  const agent = agentOf("a");
  const heard: string[] = [];
  const detach = agents.enter(agent);
  root.on("agent/created", async ({ source }) => {
    // Detaches in the middle of the announcement. The agent must still be found after the await
    // below, so its removal waits for the listeners.
    detach();
    await Promise.resolve();
    heard.push(`${source} ${agents.get(agent.id) === agent}`);
  });
  // One listener throws and the next rejects. Both failures are logged, and the first doesn't keep
  // the second from running.
  root.on("agent/disposed", () => {
    throw new Error("no");
  });
  root.on("agent/disposed", async () => {
    heard.push("disposed");
    throw new Error("neither");
  });
  assert.throws(() => agents.enter(agentOf("a")), { message: 'agent "a" is already registered' });
  assert.throws(() => agents.enter({ ...agent, id: SessionId("b") }), /agent id "b" does not match session id "a"/);
  // It has the right id but is another object, and the registry goes by the object.
  await assert.rejects(agents.announce(agentOf("a"), "startup"), { message: 'agent "a" is not live in this registry' });

  const announced = agents.announce(agent, "resume");
  // The first announcement is still under way, so an agent counts as announced from the call on,
  // not from its end.
  await assert.rejects(agents.announce(agent, "resume"), { message: 'agent "a" was already announced' });
  await announced;
  // A second detach must not bring a second "disposed".
  detach();
  // Lets pending promise callbacks run, so the rejection is logged before the warnings are
  // compared.
  await new Promise(setImmediate);
  assert.deepEqual(heard, ["resume true", "disposed"]);
  assert.deepEqual(warnings, [
    'agent "a": agent/disposed listener threw: no',
    'agent "a": agent/disposed listener rejected: neither',
  ]);
});

test("an agent's events reach its own scope and everybody's listeners, not another agent's", async (t) => {
  const { root, warnings } = await startRegistry(t);
  const [own, other] = [agentOf("own"), agentOf("other")];
  const heard: string[] = [];
  root.on("agent/status", ({ agent, status }) => void heard.push(`all: ${agent.id} ${status}`));
  createScope(root, own).ctx.on("agent/status", () => {
    heard.push("own");
    throw new Error("too late");
  });
  createScope(root, other).ctx.on("agent/status", () => void heard.push("other"));
  // Nothing is awaited before the checks, so the listeners run within emit, and the one that
  // throws doesn't make emit throw.
  agentEvents(root, own).emit("agent/status", { status: "idle" });
  assert.deepEqual(heard, ["all: own idle", "own"]);
  assert.deepEqual(warnings, ['agent event "agent/status" listener threw: too late']);
});

test("work knows on whose behalf it runs, through its awaits, until it is told otherwise", async (t) => {
  const { agents } = await startRegistry(t);
  const [agent, child] = [agentOf("a"), agentOf("b")];
  await agents.withInitiator(agent, async () => {
    await new Promise(setImmediate);
    assert.equal(agents.currentInitiator(), agent);
    // The inner run hides the outer agent only inside its callback.
    agents.withInitiator(child, () => assert.equal(agents.currentInitiator(), child));
    agents.withoutInitiator(() => assert.equal(agents.currentInitiator(), undefined));
  });
  assert.equal(agents.currentInitiator(), undefined);
});

test("the registry waits for what runs on behalf of agents, but not for the one that ends it", async (t) => {
  const { root, agents } = await startRegistry(t);
  const other = Promise.withResolvers<void>();
  const ended: string[] = [];
  // Stays active until its promise is resolved below, which gives the registry something to wait
  // for.
  void agents.withInitiator(agentOf("other"), () => other.promise);
  const ending = agents.withInitiator(agentOf("a"), async () => {
    // Called from within the run of "a", which then awaits it. If disposal waited for that run
    // too, neither would ever end.
    const disposal = root.fiber.dispose().then(() => ended.push("registry"));
    await new Promise(setImmediate);
    // The refusal comes as a synchronous throw, before the operation is called.
    assert.throws(() => agents.withInitiator(agentOf("late"), () => 1), { code: "INITIATORS_DISPOSED" });
    ended.push("other");
    other.resolve();
    await disposal;
    ended.push("a");
  });
  await ending;
  // "registry" comes after "other", so disposal did wait, and before "a", so it didn't wait for
  // its caller.
  assert.deepEqual(ended, ["other", "registry", "a"]);
});

test("a session stays out of the archive while its agent has a turn", async (t) => {
  const { root, agents } = await startRegistry(t);
  const causes: unknown[] = [];
  const cancel = (cause: unknown): void => void causes.push(cause);
  agents.enter(agentOf("busy", { status: "running", cancel }));
  agents.enter(agentOf("idle", { status: "idle", cancel }));
  for (const [id, activities] of [
    ["busy", [{ kind: "turn" }, { kind: "job" }]],
    ["idle", [{ kind: "job" }]],
  ] as const) {
    const query = { sessionId: SessionId(id) };
    // Stands at the end of the chain, so the turn is put before its job.
    const others = async () => [{ kind: "job" }];
    assert.deepEqual(await root.waterfall("workspace/session-activity", query, others), activities);
    await root.parallel("workspace/session-stop", query);
  }
  // Both sessions were told to stop, but the idle agent has no turn to cancel, which leaves one
  // cause.
  assert.deepEqual(causes, [{ kind: "user" }]);
});
