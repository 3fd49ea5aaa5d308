/*
 * Moves the server's clock and restarts it to see when scheduled tasks fire, how often, and for
 * which brand. Most tests follow one pattern: set a task, disturb the server by downtime, a kill,
 * a halt or an update, advance the time, and compare fire_count. A restart comes before the check
 * wherever something has to outlast the process. The remaining tests cover a job that hangs, tasks
 * that wait for an event, and jobs that come and go with their feature.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { test } from "node:test";
import { DAY_MS, HOUR_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import { LEASE_MS, type ScheduledTask } from "@plenvaro/schedule/scheduling";
import { defineFeature, type Feature } from "../../src/assembly/feature.ts";
import { dataOf, startChildServer, startTestServer, until } from "../../src/testing/index.ts";
import { setTask, taskOf } from "./kit.ts";

test("after three days down a daily reminder rings once, late, and one that skips not at all", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const late = await setTask(owner, "盘点库存");
  const skipped = await setTask(owner, "写广告日报", { misfire_policy: "skip" });
  // The first fire is due 23 hours after the start, so the three days cover three of them, at 23,
  // 47 and 71 hours. They are made up for by a single ring, or by none under the skip policy.
  await server.stayDownFor(3 * DAY_MS);
  await server.advance(0);
  // One more minute gives a second ring the chance to show up, if there were one.
  await server.advance(MINUTE_MS);
  const counts = [(await taskOf(owner, late.id))?.fire_count, (await taskOf(owner, skipped.id))?.fire_count];
  assert.deepEqual(counts, [1, 0]);
  const { payload } = await server.waitForEvent("schedule.misfired", { subject: late.id });
  // The event names the earliest fire that was missed, which is the one planned when the task was
  // made.
  assert.deepEqual(payload, { policy: "run_once_now", missed_at: late.next_fire_at });
  const bell = JSON.stringify(await dataOf(owner.get("/v1/notifications")));
  assert.deepEqual(bell.match(/到点了：[^"]+/g), ["到点了：盘点库存"]);
});

test("killed inside its handler, a task fires again after its lease, and raises no second card", async (t) => {
  // The handler kills the process it runs in, so the server needs a process of its own, and the
  // feature is passed as a module path for it to load.
  const server = await startChildServer(t, { features: [import.meta.resolve("./dying.ts")] });
  const { id } = await setTask(server.owner, "汇总", { handler: "dying" });
  // The server dies while it is handling this call, so a failure here is expected and dropped.
  // What counts is the signal checked next.
  await server.moveClock(23 * HOUR_MS).catch(() => undefined);
  assert.equal(await server.process.ended, "SIGKILL");
  const [raised = "nothing"] = /raised \S+/.exec(server.process.output()) ?? [];

  await server.restart();
  // One millisecond before the lease ends the task still counts as running, with no fire to its
  // name. The next millisecond frees it, and the second attempt completes as its first fire.
  await server.advance(LEASE_MS - 1);
  assert.partialDeepStrictEqual(await taskOf(server.owner, id), { state: "running", fire_count: 0 });
  await server.advance(1);
  assert.partialDeepStrictEqual(await taskOf(server.owner, id), { state: "active", fire_count: 1 });
  // The second attempt must print the same card id as the first, which means that the proposal
  // gave back the existing card.
  await server.process.waitForOutput(new RegExp(raised));
});

test("a stopped brand's tasks wait, also over a restart, while the other brand's go on", async (t) => {
  const server = await startTestServer(t);
  const [first, second, member] = [server.owner, await server.addBrand(), await server.addPerson()];
  const [going, held] = [await setTask(first, "盘点"), await setTask(second, "盘点")];
  const path = `/v1/background/${second.workspace_id}`;
  // A plain member may not stop a brand, and an unknown workspace isn't found. The owner of the
  // first brand can stop the second.
  assert.equal((await member.put(path, { halted: true })).status, 403);
  assert.equal((await first.put("/v1/background/ws_elsewhere", { halted: true })).status, 404);
  assert.partialDeepStrictEqual(await dataOf(first.put(path, { halted: true, reason: "休假" })), { state: "stopped" });

  await server.restart();
  await server.advance(DAY_MS);
  const counts = async () => [(await taskOf(first, going.id))?.fire_count, (await taskOf(second, held.id))?.fire_count];
  assert.deepEqual(await counts(), [1, 0]);
  // The stop also covers a fire by hand, which is refused as a conflict.
  assert.equal((await second.post(`/v1/schedules/${held.id}/run`)).status, 409);
  await dataOf(first.put(path, { halted: false }));
  // No time passes here. The fire that fell due during the stop is made up for as soon as the
  // brand is let go.
  await server.advance(0);
  assert.deepEqual(await counts(), [1, 1]);
});

test("a job that hangs in one brand holds up neither the tasks nor the workflows of another", async (t) => {
  const begun = Promise.withResolvers<void>();
  const hanging = defineFeature({
    name: "hanging",
    // What install returns is handed to the job as `hangs`, true only for the brand the server
    // started with. There the job reports that it has begun and then waits for its abort signal,
    // while in other brands it ends at once.
    install: async ({ id, server }) => id === server.startup.workspace_id,
    jobs: {
      work: { everyMs: MINUTE_MS, run: (hangs, signal) => hangs && (begun.resolve(), once(signal, "abort")) },
    },
  });
  const server = await startTestServer(t, { features: [hanging] });
  const second = await server.addBrand();
  const { id } = await setTask(second, "盘点");
  await dataOf(second.post("/v1/workflows", { def_id: "matter.follow_up", subject: "order:1" }));
  await server.moveClock(MINUTE_MS);
  // Time may move on only once the job really hangs, or the test could pass without anything
  // having been blocked.
  await begun.promise;
  await server.moveClock(3 * DAY_MS);
  await server.waitForEvent("schedule.fired", { workspace_id: second.workspace_id, subject: id });
  const { cards } = server.inside.brands.forWorkspace(second.workspace_id);
  await until(async () => cards.list({ kind: "workflow_step" }).length > 0);
});

test("a task that waits for an event fires for its own brand's, also after a restart", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const second = await server.addBrand();
  const { id } = await setTask(owner, "到货了", { trigger: { kind: "after_event", event: "stock.arrived" } });
  await server.restart();
  // The same event goes to the other brand first and must leave the count at 0. Only when it
  // happens in the task's own brand does the count rise to 1.
  for (const [{ workspace_id }, fire_count] of [
    [second, 0],
    [owner, 1],
  ] as const) {
    const { events } = server.inside.brands.forWorkspace(workspace_id);
    events.append({ type: "stock.arrived", actor: { kind: "system", id: "t" }, payload: {} });
    await server.advance(0);
    assert.equal((await taskOf(owner, id))?.fire_count, fire_count);
  }
});

test("a job follows its feature to a new time unless a person re-timed it, and goes with its feature", async (t) => {
  const timed = (cron: string): Feature =>
    defineFeature({
      name: "timed",
      install: async () => undefined,
      jobs: { a: { cron, run() {} }, b: { cron, run() {} } },
    });
  // The server is given this very array, and the test changes it in place before each restart to
  // swap or remove the feature.
  const features = [timed("0 8 * * *")];
  const server = await startTestServer(t, { features });
  const jobs = async () => {
    const tasks = await dataOf(server.owner.get<ScheduledTask[]>("/v1/schedules?scope=workspace"));
    return tasks.filter(({ handler }) => handler?.startsWith("timed."));
  };
  const [, b] = await jobs();
  // The second job is set to six o'clock by a person, which has to win over the feature's later
  // change.
  await dataOf(server.owner.patch(`/v1/schedules/${b?.id}`, { trigger: { ...b?.trigger, expr: "0 6 * * *" } }));

  features[0] = timed("0 7 * * *");
  await server.restart();
  // The untouched job moves from eight to seven with its feature, while the other one stays at
  // six.
  assert.partialDeepStrictEqual(await jobs(), [{ trigger: { expr: "0 7 * * *" } }, { trigger: { expr: "0 6 * * *" } }]);
  features.pop();
  await server.restart();
  // Without the feature both jobs are gone, the one that a person had re-timed included.
  assert.deepEqual(await jobs(), []);
});

test("an update holds the tasks, and what it cost is made up for, also where misses are skipped", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const trigger = { kind: "interval", every_ms: MINUTE_MS };
  const { id } = await setTask(owner, "看一眼", { trigger, misfire_policy: "skip" });
  assert.partialDeepStrictEqual(await dataOf(owner.post("/v1/update/pause")), { paused: { scheduled: 1 } });
  // An hour holds 60 turns of this task, and none of them fires during the pause.
  await server.advance(HOUR_MS);
  assert.equal((await taskOf(owner, id))?.fire_count, 0);
  await server.restart();
  // It takes its turn after the resumption that the start began.
  await dataOf(owner.post("/v1/update/resume"));
  await server.advance(0);
  // The 60 missed turns come to a single fire, even though the task's own policy is to skip what
  // it missed.
  assert.equal((await taskOf(owner, id))?.fire_count, 1);
});
