/*
 * Tests the scheduler through its public calls, with a memory store and a clock that moves only
 * when a test moves it. Most tests add tasks, move the clock, run a beat and compare the outcomes,
 * the stored tasks or the emitted events. Where order matters, handlers wait on promises that the
 * test or another handler resolves, so nothing depends on real delays.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { DAY_MS, HOUR_MS, MINUTE_MS } from "../src/index.ts";
import {
  brandBackgroundStatus,
  createScheduler,
  decideScheduleApproval,
  LEASE_MS,
  MemoryScheduleStore,
  type ScheduleEvent,
  type SchedulerOptions,
  type TaskInput,
} from "../src/scheduling.ts";

/**
 * 10:00 in Shanghai, an hour after the daily 09:00. The first fire of `DAILY` is therefore 23
 * hours after the start, and the next ones 47, 71 and 95 hours after it.
 */
const START_MS = Date.parse("2026-03-02T02:00:00Z");
const at = (ms: number): string => new Date(START_MS + ms).toISOString();
const DAILY = { kind: "cron", expr: "0 9 * * *", tz: "Asia/Shanghai" } as const;

/**
 * Each call has its own store, clock and events. `options` is spread last, so a test can replace
 * any default.
 */
function setUp(options: Partial<SchedulerOptions> = {}) {
  let passedMs = 0;
  const events: ScheduleEvent[] = [];
  const scheduler = createScheduler({
    store: new MemoryScheduleStore(),
    clock: { now: () => at(passedMs) },
    emit: (event) => events.push(event),
    // Throws on any error that the scheduler reports.
    report: (error) => assert.ifError(error),
    ...options,
  });
  // Gives back the params it was handed, so a test can see in the result what the handler got.
  scheduler.register("ok", ({ task }) => task.params);
  const add = (input: Partial<TaskInput> = {}) =>
    scheduler.schedule({
      workspace_id: "a",
      owner: "ann",
      role_id: "r",
      assignment_id: "asg",
      created_by: "user",
      handler: "ok",
      trigger: { kind: "interval", every_ms: HOUR_MS },
      ...input,
    });
  const pass = (ms: number) => void (passedMs += ms);
  // The clock moves first, and the beat then gets the new time. `beatAfter(0)` is a second beat at
  // the same instant.
  const beatAfter = (ms: number) => (pass(ms), scheduler.runDue(at(passedMs)));
  const payloadsOf = (type: string) => events.filter((event) => event.type === type).map(({ payload }) => payload);
  return { scheduler, add, pass, beatAfter, payloadsOf };
}

test("a bad trigger or a taken id stores nothing", () => {
  const { scheduler, add } = setUp();
  add({ id: "taken" });
  // Each input breaks one rule: 59,999 ms is one short of a minute, the cron expression has four
  // fields, and the rule trigger meets a scheduler that was given no `rules`.
  const cases: [Partial<TaskInput>, RegExp][] = [
    [{ id: "taken" }, /id 已存在：taken/],
    [{ trigger: { kind: "interval", every_ms: 59_999, from: at(0) } }, /≥ 1 分钟的整数毫秒：59999/],
    [{ trigger: { kind: "interval", every_ms: HOUR_MS, from: "soon" } }, /from 不是 ISO-8601：soon/],
    [{ trigger: { kind: "once", at: "March 3" } }, /at 不是 ISO-8601：March 3/],
    [{ trigger: { ...DAILY, expr: "0 9 * *" } }, /五段/],
    [{ trigger: { kind: "rule", rule: {} } }, /按规则定的时间/],
  ];
  for (const [input, message] of cases) assert.throws(() => add(input), message);
  // Only the task added before the cases is there.
  assert.equal(scheduler.list({ workspace_id: "a" }).length, 1);
});

test("a missed fire runs once and late, or is skipped; one within the tolerance is on time", async () => {
  const { scheduler, add, beatAfter, payloadsOf } = setUp();
  add({ id: "late", trigger: DAILY });
  add({ id: "skip", trigger: DAILY, misfire_policy: "skip" });
  // Five minutes late at the beat. Its policy is "skip", so the fact that it fires shows that it
  // didn't count as missed.
  add({ id: "near", trigger: { kind: "once", at: at(3 * DAY_MS - 5 * MINUTE_MS) }, misfire_policy: "skip" });
  const fired = (await beatAfter(3 * DAY_MS)).map(({ task, misfired }) => [task.id, misfired, task.state]);
  assert.deepEqual(fired, [
    ["late", true, "active"],
    ["near", false, "done"],
  ]);
  // The beat is at hour 72. The missed time is the first of the three that passed, hour 23, and
  // the next is hour 95; hours 47 and 71 get no fires of their own.
  const [missed_at, next_fire_at] = [at(23 * HOUR_MS), at(95 * HOUR_MS)];
  assert.deepEqual(payloadsOf("schedule.misfired"), [
    { policy: "run_once_now", missed_at },
    { policy: "skip", missed_at, next_fire_at },
  ]);
  // The late task already stands at hour 95, so a second beat at the same instant fires nothing.
  assert.deepEqual([scheduler.get("late")?.next_fire_at, await beatAfter(0)], [next_fire_at, []]);
});

test("resuming catches up once and names the latest miss, unless told not to", async () => {
  const { scheduler, add, pass, beatAfter, payloadsOf } = setUp();
  for (const id of ["caught", "left"]) scheduler.pause(add({ id, trigger: DAILY }).id);
  pass(3 * DAY_MS);
  scheduler.resume("caught");
  // Without catching up, the task goes straight to the next time after now, hour 95.
  assert.equal(scheduler.resume("left", { catch_up: false }).next_fire_at, at(95 * HOUR_MS));
  // The latest of the missed times 23, 47 and 71, unlike the misfire above, which names the first.
  assert.equal(payloadsOf("schedule.resumed")[0]?.catch_up_for, at(71 * HOUR_MS));
  assert.deepEqual(
    (await beatAfter(0)).map(({ task }) => task.id),
    ["caught"],
  );
  // It is active since the resume above, and only a task at a standstill can be resumed.
  assert.throws(() => scheduler.resume("left"), { code: "conflict" });
});

test("brands fire side by side, one brand's tasks in turn, and one that is paused in its lane not at all", async () => {
  const { scheduler, add, beatAfter } = setUp({ concurrency: 2 });
  const steps: string[] = [];
  const otherBrand = Promise.withResolvers<void>();
  scheduler.register("step", async ({ task }) => {
    // a1 can't end before b1 has, so the test would hang if the brands fired one after the other.
    // The pause reaches a2 while it is queued behind a1.
    if (task.id === "a1") await otherBrand.promise.then(() => scheduler.pause("a2"));
    steps.push(task.id);
    if (task.id === "b1") otherBrand.resolve();
  });
  for (const id of ["a1", "a2", "a3", "b1"]) add({ id, workspace_id: id.charAt(0), handler: "step" });
  const outcomes = await beatAfter(HOUR_MS);
  assert.deepEqual(steps, ["b1", "a1", "a3"]);
  // Outcomes follow the tasks' order, not the order in which they ended, and a2 has none.
  assert.deepEqual(
    outcomes.map(({ task }) => task.id),
    ["a1", "a3", "b1"],
  );
  assert.deepEqual([scheduler.get("a2")?.state, scheduler.get("a2")?.fire_count], ["paused", 0]);
});

test("a brand whose task hangs holds up no other, not even as many of them as there are lanes", async () => {
  // With a single lane, the hanging a1 takes up all there are.
  const { scheduler, add, pass } = setUp({ concurrency: 1 });
  const fired: string[] = [];
  const [release, otherBrand] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  scheduler.register("step", async ({ task }) => {
    fired.push(task.id);
    if (task.id === "a1") await release.promise;
    if (task.id === "b1") otherBrand.resolve();
  });
  for (const id of ["a1", "b1"]) add({ id, workspace_id: id.charAt(0), handler: "step" });
  // Due a millisecond after the first beat, so a later one has to pick it up. It is of a1's brand
  // and must wait for a1.
  add({ id: "a2", handler: "step", trigger: { kind: "once", at: at(HOUR_MS + 1) } });
  pass(HOUR_MS);
  scheduler.start();
  pass(MINUTE_MS);
  // Not awaited yet: a2 can't run until a1 is released further down.
  const caughtUp = scheduler.catchUp();
  await otherBrand.promise;
  // b1 got through while a1 still hangs, and a2 hasn't started.
  assert.deepEqual(fired, ["a1", "b1"]);
  release.resolve();
  await caughtUp;
  await scheduler.stop();
  assert.deepEqual(fired, ["a1", "b1", "a2"]);
});

test("a lease is renewed while its handler works", async (t) => {
  // Only the interval is mocked. The scheduler's clock is a separate one, which is why the test
  // moves both.
  t.mock.timers.enable({ apis: ["setInterval"] });
  const { scheduler, add, pass, beatAfter } = setUp();
  const release = Promise.withResolvers<void>();
  scheduler.register("slow", () => release.promise);
  const { id } = add({ handler: "slow" });
  const beat = beatAfter(HOUR_MS);
  // The clock must move before the timer ticks, since the renewal counts from the clock. The new
  // end is one lease after that moment, so two after the fire began; without a renewal it would be
  // one.
  pass(LEASE_MS);
  t.mock.timers.tick(LEASE_MS);
  assert.equal(scheduler.get(id)?.lease?.until, at(HOUR_MS + 2 * LEASE_MS));
  release.resolve();
  await beat;
});

test("what is set during a fire stays, also when the fire fails", async () => {
  const once = { kind: "once", at: at(HOUR_MS) } as const;
  for (const fails of [false, true]) {
    const { scheduler, add, beatAfter } = setUp();
    // The changes come before the throw, so both rounds make the same ones and differ only in how
    // the fire ends.
    scheduler.register("change", ({ task: { id } }) => {
      if (id === "paused" || id === "resumed") scheduler.pause(id);
      if (id === "resumed") scheduler.resume(id);
      if (id === "cancelled") scheduler.cancel(id);
      if (id === "retimed") scheduler.update(id, { trigger: { kind: "once", at: at(DAY_MS) } });
      if (fails) throw new Error("坏了");
    });
    for (const id of ["paused", "resumed", "cancelled", "plain"]) add({ id, handler: "change" });
    for (const id of ["retimed", "single"]) add({ id, handler: "change", trigger: once });
    const outcomes = await beatAfter(HOUR_MS);
    // The paused and the resumed task move on to hour 2, since hour 1 is the occurrence that
    // fired. The retimed one keeps its new time, and "single" has no time left, so it alone ends
    // as done or failed.
    assert.deepEqual(Object.fromEntries(outcomes.map(({ task }) => [task.id, [task.state, task.next_fire_at]])), {
      paused: ["paused", at(2 * HOUR_MS)],
      resumed: ["active", at(2 * HOUR_MS)],
      cancelled: ["cancelled", undefined],
      plain: ["active", at(2 * HOUR_MS)],
      retimed: ["active", at(DAY_MS)],
      single: [fails ? "failed" : "done", undefined],
    });
    // A failure doesn't end a task that has a next time. It stays active and carries the message.
    assert.equal(scheduler.get("plain")?.last_error, fails ? "坏了" : undefined);
  }
});

test("a run by hand moves neither time nor state, and is refused while the task runs, however long", async () => {
  const { scheduler, add, beatAfter } = setUp({ hold: ({ workspace_id }) => workspace_id === "held" });
  const release = Promise.withResolvers<void>();
  scheduler.register("slow", () => release.promise);
  scheduler.pause(add({ id: "paused" }).id);
  assert.equal((await scheduler.runNow("paused")).task.state, "paused");
  await assert.rejects(scheduler.runNow(add({ workspace_id: "held" }).id), /品牌后台停着/);

  const running = scheduler.runNow(add({ id: "slow", handler: "slow" }).id);
  // The task was due at hour 1, but the run by hand still holds it, so the beat passes it over.
  assert.deepEqual(await beatAfter(2 * HOUR_MS), []);
  await assert.rejects(scheduler.runNow("slow"), /正在跑：slow/);
  release.resolve();
  const { task } = await running;
  // The time stays at hour 1 although the clock stands at hour 2: a run by hand adds to the count
  // and leaves the schedule alone.
  assert.deepEqual([task.state, task.next_fire_at, task.fire_count], ["active", at(HOUR_MS), 1]);
});

test("a handler that outlives its deadline fails the fire, and isn't overlapped by the next", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { scheduler, add, beatAfter } = setUp({ deadlineMs: 1_000 });
  // This promise never settles, so only the deadline can end the fire.
  scheduler.register("stuck", () => new Promise(() => undefined));
  add({ handler: "stuck" });
  const beat = beatAfter(HOUR_MS);
  t.mock.timers.tick(1_000);
  // The fire has failed, but the interval gives a next time, so the task is active and not failed.
  assert.partialDeepStrictEqual(await beat, [{ ok: false, error: { code: "timeout" }, task: { state: "active" } }]);
  // Due again an hour later, yet not fired, because the first call of the handler is still going.
  assert.deepEqual(await beatAfter(HOUR_MS), []);
});

test("a fire that the stop cuts short is due again", async () => {
  const { scheduler, add, beatAfter } = setUp();
  // Ends only when the scheduler aborts it.
  scheduler.register("long", ({ signal }) => new Promise((_, reject) => signal.addEventListener("abort", reject)));
  for (const id of ["first", "queued"]) add({ id, handler: "long" });
  // The stop comes while "first" is in its handler and "queued" waits behind it in the same brand.
  await Promise.all([beatAfter(HOUR_MS), scheduler.stop()]);
  const due = scheduler.store.dueTasks(at(HOUR_MS)).map(({ id, state, fire_count }) => [id, state, fire_count]);
  // Neither counts as a fire, and both are still due at hour 1.
  assert.deepEqual(due, [
    ["first", "active", 0],
    ["queued", "active", 0],
  ]);
});

test("a signal fires the active tasks of its own brand, with its payload for that fire", async () => {
  const { scheduler, add } = setUp();
  const trigger = { kind: "after_event", event: "x" } as const;
  add({ id: "hit", trigger, params: { a: 0, b: 0 } });
  // This one and the two below differ from "hit" in one thing each: the state, the brand, the
  // event. None of them fires.
  add({ trigger, state: "pending" });
  add({ trigger, workspace_id: "other" });
  add({ trigger: { ...trigger, event: "y" } });
  const outcomes = await scheduler.signal({ workspace_id: "a", type: "x", payload: { a: 1 } });
  assert.equal(outcomes.length, 1);
  // The payload is laid over the params: `a` becomes 1 and `b` stays 0 in what the handler gets,
  // while the stored params keep `a` at 0.
  assert.partialDeepStrictEqual(outcomes, [{ result: { a: 1, b: 0 }, task: { id: "hit", params: { a: 0 } } }]);
});

test("the background status counts live tasks, and shows the latest error cut short", async () => {
  const { scheduler, add, beatAfter } = setUp();
  scheduler.register("wordy", () => Promise.reject(new Error("错".repeat(200))));
  // Fails for want of a handler. As it fires once, it ends there: it counts among the errors below
  // but not among the scheduled.
  add({ id: "a", handler: "unknown", trigger: { kind: "once", at: at(0) } });
  assert.partialDeepStrictEqual(await beatAfter(0), [{ error: { code: "not_implemented" } }]);
  add({ id: "b", handler: "wordy" });
  await beatAfter(HOUR_MS);
  const facts = { workspace_id: "a", stopped: false, halted: true };
  assert.deepEqual(brandBackgroundStatus(scheduler.list({ workspace_id: "a" }), facts), {
    workspace_id: "a",
    state: "halted",
    scheduled: 1,
    last_run_at: at(HOUR_MS),
    next_run_at: at(2 * HOUR_MS),
    errors: 2,
    last_error: { task_id: "b", title: "wordy", message: `${"错".repeat(160)}…`, at: at(HOUR_MS) },
  });
});

test("an agent's task needs a card unless it only reads", () => {
  const effects = ["read_only", "sends", "writes"] as const;
  // Only the agent's side is tried here, with one effect that reads and two that don't.
  const states = effects.map((effect) => decideScheduleApproval({ created_by: "agent", effect }).state);
  assert.deepEqual(states, ["active", "pending", "pending"]);
});
