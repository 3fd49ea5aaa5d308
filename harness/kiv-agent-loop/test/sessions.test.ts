/*
 * Follows agents and their sessions from beginning to end: creation, resuming and forking,
 * failures on the way, and disposal through a handle, a plugin or the loop. A test usually gets an
 * agent from root.agents, drives it with a prompt until whenIdle settles, and compares the
 * registries, the session in memory and the log on disk. A log has one writer at a time, so
 * opening it for writing also shows that the former owner has let go.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Agent } from "@quorvane-ai/kiv-agent";
import { Session, type SessionEventDraft, SessionId, type SessionSeq } from "@quorvane-ai/kiv-session";
import { JsonlSessionPersistence } from "@quorvane-ai/kiv-session-persistence-jsonl";
import type { Context } from "@quorvane-ai/trellon";
import { AgentLoop, CONFIGURED_AGENT_IDENTITIES_KEY } from "../src/index.ts";
import { route, say, startHarness, story } from "./harness.ts";

const sessionId = SessionId("s");

test("an agent is set up before anybody hears of it, and hears its own session", async (t) => {
  const { root, storedEvents } = await startHarness(t);
  const heard: string[] = [];
  root.on("session/created", () => void heard.push("session"));
  root.on("agent/created", ({ agent, source }) => void heard.push(`${source} ${agent.id}`));
  // Runs between the two announcements, as the order in heard shows: whoever hears of the agent
  // finds its model already selected.
  const setup = (ctx: Context, agent: Agent): void => {
    ctx.on("session/event", (_, { type }) => void heard.push(type));
    agent.model.select(route);
  };
  const { agent, dispose } = await root.agents.create({ sessionId, meta: { cwd: "/work" }, setup });
  assert.deepEqual(heard, ["session", "model/selection", "startup s"]);
  assert.equal(agent.session.header.cwd, "/work");

  // Two disposals at the same time must both settle, and both registries are empty after them.
  await Promise.all([dispose(), dispose()]);
  assert.deepEqual([root.agents.get(sessionId), root.sessions.get(sessionId)], [undefined, undefined]);
  assert.deepEqual(
    (await storedEvents(sessionId)).map(({ type }) => type),
    ["model/selection"],
  );
  // The agent object is still in hand after disposal, but its session takes no more events, so a
  // prompt throws.
  assert.throws(() => agent.followup(say("Hello?")), /cannot append outside/);
});

test("a creation that fails or comes too late leaves nothing behind", async (t) => {
  const { root } = await startHarness(t);
  const create = (setup: () => unknown, signal?: AbortSignal) =>
    root.agents.create({ sessionId, setup, ...(signal && { signal }) });
  // Looks in all three places where a creation could leave something: both registries and the
  // disk.
  const assertGone = async (): Promise<void> => {
    assert.equal(root.agents.get(sessionId), undefined);
    assert.equal(root.sessions.get(sessionId), undefined);
    assert.deepEqual(await root.sessionPersistence.list(), []);
  };

  await assert.rejects(
    create(() => Promise.reject(new Error("no preset"))),
    { message: "no preset" },
  );
  await assertGone();

  const abort = new AbortController();
  // The setup never settles, so nothing but the abort can end this creation. The reason given to
  // abort comes back as the cause of the error.
  await assert.rejects(
    create(() => {
      abort.abort("changed my mind");
      return new Promise(() => undefined);
    }, abort.signal),
    { message: 'agent "s" creation aborted', cause: "changed my mind" },
  );
  await assertGone();
  await assert.rejects(
    create(() => undefined, AbortSignal.abort()),
    { name: "AbortError" },
  );
  // The same id works after three failed attempts. The next creation under it is refused and must
  // leave this agent in place.
  await create(() => undefined);
  await assert.rejects(
    create(() => undefined),
    { code: "SESSION_ALREADY_EXISTS" },
  );
  assert.equal(root.agents.get(sessionId)?.id, sessionId);
});

test("an agent ends with the plugin that made it, even when its own tool ends that plugin", async (t) => {
  // The tool reads guest only when the model calls it, and by then the constant below has its
  // value.
  const { root, storedEvents, warnings } = await startHarness(t, {
    script: [{ toolCalls: [{ name: "exit" }] }],
    tools: { exit: () => guest.dispose() },
  });
  const guest = root.plugin({
    name: "guest",
    inject: ["agents"],
    // Creating the agent through the context of guest ties its life to that plugin.
    apply: async (ctx: Context) => {
      await ctx.agents.create({ sessionId, agentOptions: route });
    },
  });
  await guest;
  // Waits for the event because the agent is disposed in the middle of its own turn, by the very
  // call that it is running.
  const disposed = new Promise((settle) => void root.on("agent/disposed", settle));
  root.agents.get(sessionId)?.followup(say("Exit"));
  await disposed;
  // The turn is still closed on disk: the last stored event ends turn 1 and names the disposal as
  // the reason.
  assert.deepEqual((await storedEvents(sessionId)).at(-1)?.data, {
    turn: 1,
    reason: { kind: "aborted", reason: { kind: "disposed" } },
  });
  assert.deepEqual(warnings, []);
  // Opening for writing would be refused if the disposed agent still owned the log.
  const log = await root.sessionPersistence.open(sessionId, "write");
  await log.close();
});

test("a log that opens in the very moment in which its creation is given up is closed again", async (t) => {
  const { root } = await startHarness(t);
  const { sessionPersistence } = root;
  const abort = new AbortController();
  // Made with the real method, before that is mocked, so that the mock has a real handle to give
  // out. The mock aborts first and returns the handle after that, when nobody wants it any more.
  const handle = await sessionPersistence.create(root.sessions.prepare(sessionId).header);
  const close = t.mock.method(handle, "close");
  t.mock.method(JsonlSessionPersistence.prototype, "create", () => {
    abort.abort("too late");
    return handle;
  });
  await assert.rejects(root.agents.create({ sessionId, signal: abort.signal }), /creation aborted/);
  // The rejection may come before the unwanted handle is closed, so the callbacks still waiting
  // get a chance to run.
  await new Promise(setImmediate);
  assert.equal(close.mock.callCount(), 1);
});

/** Stores events as a process does that ends after them. */
async function storeLog(root: Context, drafts: readonly SessionEventDraft[]): Promise<void> {
  // The session is built directly and not through root.sessions, so no agent belongs to it and its
  // id stays free for resume.
  const session = Session.create(sessionId, [], { version: 4, id: sessionId, createdAt: 0, isSeeded: false });
  session.append([...drafts]);
  const log = await root.sessionPersistence.create(session.header);
  await log.append(session.snapshotEvents());
  // Closing gives up the log, which resume then has to open for writing.
  await log.close();
}

test("a compaction that a crash left open between two turns is ended on resume", async (t) => {
  const { root } = await startHarness(t);
  // The turn is null because this compaction ran outside of any turn, so there is no turn to close
  // along with it.
  await storeLog(root, [{ type: "compaction/start", data: { compactionId: "c", turn: null } }]);
  const { agent } = await root.agents.resume({ resumeSessionId: sessionId });
  const end = agent.session.snapshotEvents().at(-1);
  assert.ok(end?.type === "compaction/end" && end.data.error !== undefined);
});

test("a session whose inbox can't be rebuilt is not resumed", async (t) => {
  const { root } = await startHarness(t);
  // A splice at position 3 doesn't fit an inbox that is still empty. The event is the first in the
  // log, hence seq 0 in the message.
  await storeLog(root, [{ type: "agent/inbox/spliced", data: { target: "next-turn", start: 3, inserted: [] } }]);
  await assert.rejects(root.agents.resume({ resumeSessionId: sessionId }), {
    message: "invalid persisted inbox splice at session seq 0",
  });
  // The failed resume must have given the log back, or this opening would throw.
  await (await root.sessionPersistence.open(sessionId, "write")).close();
});

test("a plugin that knows only the loop can have an agent made, which ends with it", async (t) => {
  const { root } = await startHarness(t);
  const guest = root.plugin({
    name: "guest",
    inject: ["agentLoop"],
    apply: async (ctx: Context) => {
      // The plugin injects "agentLoop" and not "agents", yet the agent is found in root.agents
      // below.
      await ctx.agentLoop.create(sessionId, route, { cwd: "/work" });
    },
  });
  await guest;
  assert.equal(root.agents.get(sessionId)?.session.header.cwd, "/work");
  await guest.dispose();
  assert.equal(root.agents.get(sessionId), undefined);
});

test("a session that was interrupted is closed when it is resumed, and its waiting prompts are still there", async (t) => {
  const { root, storedEvents, createAgent } = await startHarness(t, { script: [{ text: "Welcome back" }] });
  const { session } = await createAgent();
  // These three events leave the session as a sudden end would: a turn and the compaction in it
  // are open, and a prompt is waiting.
  session.append("turn/start", { turn: 1 });
  session.append("compaction/start", { compactionId: "c", turn: 1 });
  session.append("agent/inbox/spliced", { target: "next-turn", start: 0, inserted: [say("waiting")] });
  // What the process had stored when it ended.
  const id = SessionId("resumed");
  // The copy has an id of its own, because the agent made above is still alive and holds the first
  // log.
  const log = await root.sessionPersistence.create({ ...session.header, id });
  await log.append(session.snapshotEvents());
  await log.close();

  const { agent } = await root.agents.resume({ resumeSessionId: id, agentOptions: route });
  // The slice skips the three copied events. The compaction is ended before the turn that contains
  // it.
  assert.deepEqual(story(agent.session).slice(3), ["compaction/end", "turn/end interrupted"]);
  // Three copied events and two closing ones make five, and they are on disk when resume returns.
  assert.equal((await storedEvents(id)).length, 5);
  agent.inject(say("context"));
  // The one entry is "waiting" from the old log. The injected context isn't queued here.
  assert.equal(agent.inbox.nextTurn.length, 1);
  agent.steer(say("Go"));
  await agent.whenIdle();
  assert.equal(agent.inbox.hasPending, false);
  // A single new turn took everything that waited, which fits the script with its one answer: turn
  // 1 was the interrupted one, so the last is 2.
  assert.equal(root.agents.turnBoundaryOf(agent.session).lastTurn, 2);

  await assert.rejects(root.agents.resume({ resumeSessionId: SessionId("none") }), { code: "SESSION_NOT_FOUND" });
});

test("a fork has its parent's conversation, and neither its waiting prompts nor its open compaction", async (t) => {
  const { root, storedEvents, createAgent } = await startHarness(t, {
    script: [{ text: "Hello" }, { text: "From the fork" }],
  });
  const parent = await createAgent();
  parent.followup(say("Hi"));
  await parent.whenIdle();
  parent.session.append("agent/inbox/spliced", { target: "next-turn", start: 0, inserted: [say("for the parent")] });
  // This is the last event of the parent, and the fork takes over everything up to and including
  // it.
  const boundary = parent.session.append("compaction/start", { compactionId: "c", turn: null }).seq;

  const fork = root.sessions.fork(parent.id, boundary, SessionId("fork"));
  const handle = await root.agents.create({ session: fork, agentOptions: route });
  // seq starts at 0, so a boundary of 8 would mean nine inherited events. The fork has one more of
  // its own, which makes ten.
  assert.equal((await storedEvents(fork.id)).length, boundary + 2);
  handle.agent.followup(say("And you?"));
  await handle.agent.whenIdle();
  assert.equal(story(fork).at(-1), "turn/end completed");
  // The prompt left for the parent would have begun a turn of its own. Only "And you?" may begin
  // one after the boundary.
  assert.equal(fork.snapshotEvents(boundary as SessionSeq).filter(({ type }) => type === "turn/start").length, 1);

  await handle.dispose();
  const resumed = await root.agents.resume({ resumeSessionId: fork.id });
  assert.equal(resumed.agent.session.seq, fork.seq, "the parent's compaction is not the fork's to end");
});

test("agents end with their loop, the unfinished ones too, and their sessions can go on with the next loop", async (t) => {
  const { root, createAgent } = await startHarness(t, { script: [{ text: "Hello" }] });
  const agent = await createAgent();
  agent.followup(say("Hi"));
  await agent.whenIdle();
  // The setup never settles, so this creation is still open when the loop ends.
  const unfinished = root.agents.create({ sessionId, setup: () => new Promise(() => undefined) });
  // The handler is attached now although the result is awaited later, so that the rejection is
  // never reported as unhandled.
  const refused = assert.rejects(unfinished, { message: "the agent loop is shutting down" });
  await new Promise(setImmediate);

  // Finds the fiber of the mounted loop, by which the loop alone can be disposed while the
  // services stay up.
  const loop = [...root.registry.values()]
    .flatMap(({ fibers }) => fibers)
    .find(({ runtime }) => runtime?.plugin === AgentLoop);
  const restarted = root.plugin({
    name: "next",
    // The old loop has to be gone first, since its agent owns the log that the next loop goes on
    // with.
    apply: async () => {
      await loop?.dispose();
      await root.plugin(AgentLoop, { agents: [{ id: "next", sessionId: agent.id }] });
    },
  });
  // Attached before anything is awaited, so that the new agent isn't announced unheard.
  const created = new Promise<Agent>((settle) => void root.on("agent/created", (event) => settle(event.agent)));
  await Promise.all([refused, restarted]);
  // The creation that never finished has left no log.
  assert.equal(await root.sessionPersistence.stat(sessionId), undefined);
  const next = await created;
  assert.notEqual(next, agent);
  assert.deepEqual(story(next.session), story(agent.session));
});

test("configured agents go on with their sessions, or begin them", async (t) => {
  // Nothing is stored beforehand: "main" begins its session under the given id, while "lost"
  // insists on one that doesn't exist and fails. "bound" gets its id from the map provided in
  // prepare.
  const agents = [
    { id: "main", sessionId: "kept", ...route },
    { id: "lost", resumeSessionId: "gone" },
    { id: "bound" },
    { id: "fresh", resumeSessionId: "" },
  ];
  const failures: string[] = [];
  const started = Promise.withResolvers<void>();
  const { root, warnings } = await startHarness(t, {
    loop: { agents },
    // The loop starts these agents by itself once it is mounted, so the identities and both
    // listeners must be there before it.
    prepare: (ctx) => {
      ctx.provide(CONFIGURED_AGENT_IDENTITIES_KEY, new Map([["bound", { id: "chosen", resume: false }]]));
      ctx.on("agent-loop/config-start-failed", (failure) => void failures.push(failure.sessionId));
      ctx.on("agent/created", () => {
        // Three of the four agents can start. Settling only in a later round of the event loop
        // leaves time for reports that are still on their way.
        if (ctx.agents.list().length === 3) setImmediate(started.resolve);
      });
    },
  });
  await started.promise;
  const ids = root.agents.list().map(({ id }) => id);
  assert.ok(ids.includes(SessionId("kept")) && ids.includes(SessionId("chosen")));
  assert.deepEqual(failures, ["gone"]);
  assert.deepEqual(warnings, ['agent "lost": config-driven resume of "gone" failed: session "gone" not found']);
});
