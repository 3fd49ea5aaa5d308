/*
 * Runs the schedule service on JSON storage in a temporary directory, with scripted agents and a
 * clock that moves only when a test moves it. `startSchedule` sets this up, tasks are created at
 * second 0, `at` sets the time and waits for what is due, and `received` reads from a session's
 * events what arrived. A bare change of the time wouldn't do, because deliveries are asynchronous
 * and an assertion could run before them.
 */
import assert from "node:assert/strict";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import { type Agent, agentEvents } from "@quorvane-ai/kiv-agent";
import { route, say, startHarness } from "@quorvane-ai/kiv-agent-loop/testing";
import { SessionId } from "@quorvane-ai/kiv-brand";
import { Storage } from "@quorvane-ai/kiv-storage";
import * as domains from "@quorvane-ai/kiv-storage-domain";
import * as jsonStorage from "@quorvane-ai/kiv-storage-json";
import { type RequestedTarget, ScheduleService, type SessionProvider } from "../src/index.ts";

const START = Date.parse("2030-01-01T00:00:00Z");

/** With the directory of another one, it stands for a second process in the same home. */
async function startSchedule(t: TestContext, shared?: string) {
  // Only `Date` is mocked, so real timers and I/O go on. The second harness of a test skips this:
  // the clock is already mocked for the whole process, and enabling it twice throws.
  if (shared === undefined) t.mock.timers.enable({ apis: ["Date"], now: START });
  const harness = await startHarness(t, { script: Array.from({ length: 8 }, () => ({ text: "Done." })) });
  const { root } = harness;
  const directory = shared ?? (await mkdtemp(join(tmpdir(), "kiv-schedule-")));
  t.after(() => rm(directory, { recursive: true, force: true }));
  await root.plugin(Storage);
  await root.plugin(jsonStorage, { root: directory });
  await root.plugin(domains, { backend: "json" });
  await root.plugin(ScheduleService);
  const agent = await harness.createAgent();
  const own: RequestedTarget = { kind: "session", sessionId: agent.id };

  // Listeners hand over their promises while the event is emitted. Finished work may have caused
  // more, so it asks again until a round brings none.
  const settle = async (): Promise<void> => {
    const work: PromiseLike<unknown>[] = [];
    agentEvents(root, agent).emit("agent/pending-work", { waitUntil: (pending) => void work.push(pending) });
    if (work.length > 0) await Promise.all(work).then(settle);
  };
  return {
    ...harness,
    agent,
    directory,
    // The agent's id goes along as the second argument. Tasks made this way bring no change notice
    // into the session, so the tests can count deliveries alone.
    create: (prompt: string, target: RequestedTarget = own, seconds = 60) =>
      root.schedule.create(
        { title: prompt, prompt, timing: { kind: "every", every_seconds: seconds }, target },
        agent.id,
      ),
    /** Moves the clock, and waits for all that is due by then. */
    at: async (seconds: number): Promise<void> => {
      // Work that began under the old time ends before the clock jumps. The seconds count from
      // START and not from the last call: `at(60)` and then `at(90)` are thirty seconds apart.
      await settle();
      t.mock.timers.setTime(START + seconds * 1000);
      await settle();
    },
  };
}

/**
 * Gives one string for each text block, so the counts in the tests rely on messages of a single
 * block.
 */
function received({ session }: Agent): string[] {
  return session
    .snapshotEvents()
    .flatMap((event) => (event.type === "agent/inbox/spliced" ? event.data.inserted : []))
    .flatMap(({ content }) => content.flatMap((block) => (block.type === "text" ? block.text : [])));
}

test("tasks that are due for one session arrive as one message, and a single one ends", async (t) => {
  const { root, agent, create, at } = await startSchedule(t);
  const { id } = await create("Drink.");
  const timing = { kind: "after", after_seconds: 90 } as const;
  // Made without an agent's id, unlike those of `create`, so the session is told of it first. The
  // line break in the prompt is escaped in the JSON and can't disturb the split by lines below.
  await root.schedule.create({
    title: "Once",
    prompt: "Call.\nNow.",
    timing,
    target: { kind: "session", sessionId: agent.id },
  });
  await at(200);
  const [notice = "", batch = "", ...more] = received(agent);
  assert.match(notice, /^\[SCHEDULE CHANGE\][^]*change: created/);
  assert.deepEqual(more, []);
  const reminders = JSON.parse(batch.split("\n")[2]?.replace("reminders_json: ", "") ?? "") as object[];
  // At second 200 the occurrences at 60, 120 and 180 have passed. Only the latest is delivered,
  // and the next is at 240, the 04:00 below. The single task was due at 90 and has ended.
  assert.deepEqual(reminders[0], {
    schedule_id: id,
    occurrence_at: "2030-01-01T00:03:00.000Z",
    reminder_prompt: "Drink.",
  });
  assert.equal(reminders.length, 2);
  const tasks = (await root.schedule.list()).items.map(({ status, scheduledAt }) => [
    status,
    scheduledAt.slice(14, 19),
  ]);
  assert.deepEqual(tasks, [
    ["active", "04:00"],
    ["ended", "01:30"],
  ]);
  assert.deepEqual(await root.schedule.deleteInactive(), { deleted: 1 });
});

test("running a task now keeps its occurrence, which then waits for the floor", async (t) => {
  const { root, agent, create, at } = await startSchedule(t);
  const { id, scheduledAt } = await create("Drink.");
  await at(30);
  assert.partialDeepStrictEqual(await root.schedule.run({ id }), { scheduledAt });
  await at(70);
  // The occurrence of second 60 is due but held back, forty seconds after the run at 30. At 90,
  // sixty seconds after that run, it goes out.
  assert.deepEqual(await root.schedule.run({ id }), { id, code: "schedule_execution_pending" });
  assert.equal(received(agent).length, 1);
  await at(90);
  assert.equal(received(agent).length, 2);
});

test("a delivery that the log didn't acknowledge is not sent again, and doesn't hold up others", async (t) => {
  const { root, agent, create, at, createAgent, warnings } = await startSchedule(t);
  const other = await createAgent();
  const { id } = await create("Drink.");
  await create("Eat.", { kind: "session", sessionId: other.id });
  let isFull = true;
  root.on("session/flush", (session) => {
    if (isFull && session.id === agent.id) throw new Error("the disk is full");
  });
  await at(60);
  assert.match(warnings.join(), /could not be delivered.*the disk is full/);
  assert.match(received(other).at(-1) ?? "", /Eat/);
  // From here a second delivery would succeed, so the single message below shows that none is
  // tried, though the flush failed after the first had entered the inbox.
  isFull = false;
  await root.schedule.edit({ id, title: "Water" }, agent.id);
  await at(61);
  assert.equal(received(agent).length, 1);
  assert.partialDeepStrictEqual(await root.schedule.view({ id }), { scheduledAt: "2030-01-01T00:02:00.000Z" });
});

test("new sessions are opened once or for each delivery, and those at most every ten minutes", async (t) => {
  const { root, create, at } = await startSchedule(t);
  await assert.rejects(create("Report.", { kind: "new" }), { code: "invalid_rule" });
  const opened: Agent[] = [];
  const provider: SessionProvider = {
    create: async ({ sessionId }) => opened.push((await root.agents.create({ sessionId, agentOptions: route })).agent),
  };
  root.provide("sessionController", provider);
  await create("Each.", { kind: "new" });
  const { id } = await create("Same.", { kind: "new_once" }, 600);
  // The task for a new session each time opens one at 60, is held back at 120 and 600, and opens
  // the next at 660, ten minutes after the first. The other is due at 600 and keeps the session it
  // gets.
  for (const seconds of [60, 120, 600, 660]) await at(seconds);
  assert.deepEqual(
    opened.map((agent) => /"(\w+)\."/.exec(received(agent).join())?.[1]),
    ["Each", "Same", "Each"],
  );
  assert.partialDeepStrictEqual(await root.schedule.view({ id }), {
    target: { kind: "session", sessionId: opened[1]?.id },
  });
});

test("a destination has to be a person's session, and archiving it removes its active tasks", async (t) => {
  const { root, agent, create, createAgent } = await startSchedule(t);
  const child = await createAgent({ ...route, subagentDepth: 1 });
  await assert.rejects(create("No.", { kind: "session", sessionId: child.id }), { code: "subagent_session" });
  await assert.rejects(create("No.", { kind: "session", sessionId: SessionId("gone") }), /does not exist\./);
  await create("Active.");
  await root.schedule.edit({ id: (await create("Paused.")).id, active: false });
  // The paused task aims at the same session and stays.
  await root.parallel("workspace/session-stop", { sessionId: agent.id });
  assert.deepEqual(
    (await root.schedule.catalog()).map(({ title }) => title),
    ["Paused."],
  );
});

test("two that share a home see each other's tasks, lose no edit and revive no removed task", async (t) => {
  const one = await startSchedule(t);
  const other = (await startSchedule(t, one.directory)).root.schedule;
  // This reading of the empty store comes first, so the task created afterwards in the other
  // process has to show up in spite of it.
  assert.deepEqual(await other.catalog(), []);
  const { id } = await one.create("Drink.");
  assert.equal((await other.list()).total, 1);
  // Each changes another field. A row written back from a reading before the other's edit would
  // lose one of them.
  await Promise.all([one.root.schedule.edit({ id, title: "Water" }, one.agent.id), other.edit({ id, prompt: "Sip." })]);
  assert.partialDeepStrictEqual(await other.view({ id }), { title: "Water", prompt: "Sip." });
  await other.edit({ id, remove: true });
  await one.at(60);
  assert.deepEqual([received(one.agent), await one.root.schedule.catalog()], [[], []]);
});

test("a stored session is resumed for its reminder, a new one joins its workspace, an archived one gets none", async (t) => {
  const { root, agent, create, at, warnings } = await startSchedule(t);
  const opened = new Map<SessionId, Agent>();
  const provider: SessionProvider = {
    async create({ sessionId }) {
      const handle = (await root.sessionPersistence.stat(sessionId))
        ? await root.agents.resume({ resumeSessionId: sessionId, agentOptions: route })
        : await root.agents.create({ sessionId, agentOptions: route });
      opened.set(sessionId, handle.agent);
    },
  };
  const archivedSessionIds: SessionId[] = [];
  const joined: string[] = [];
  const resolveByPath = async (path: string) => ({ attachSession: async () => joined.push(path) });
  const titles: string[] = [];
  root.provide("sessionController", provider);
  root.provide("workspaceRegistry", { archivedSessionIds, resolveByPath });
  root.provide("sessionTitle", {
    get: () => undefined,
    rename: (_: unknown, title: string) => titles.push(title),
  } as never);

  const stored = await root.agents.create({ sessionId: SessionId("stored"), agentOptions: route });
  stored.agent.followup(say("Hello."));
  await stored.agent.whenIdle();
  await stored.dispose();
  await create("Wake.", { kind: "session", sessionId: stored.agent.id });
  await create("Report.", { kind: "new", create: { cwd: "/project" } });
  const { id } = await create("Never.");
  // Changes the provided list after the task was made, so the archiving has to be noticed at
  // delivery.
  archivedSessionIds.push(agent.id);
  await at(60);
  // Greeting and reminder in one log show that the session was resumed with its history and not
  // created anew. `agent` got nothing, so falling back to it fails the match.
  assert.match(received(opened.get(stored.agent.id) ?? agent).join(), /Hello\.[^]*Wake\./);
  assert.deepEqual([joined, titles, received(agent), warnings], [["/project"], ["Report. · 2030-01-01 00:01"], [], []]);
  await assert.rejects(root.schedule.run({ id }), { code: "schedule/target-archived" });
});
