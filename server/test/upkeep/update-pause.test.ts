import assert from "node:assert/strict";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { UpdateReadinessView, UpdateResumeSummary } from "@plenvaro/api/routes/upkeep/update-pause";
import { FixedClock } from "@plenvaro/kernel";
import { addModelSource, dataOf, START_TIME, startChildServer, until } from "../../src/testing/index.ts";
import type { PauseRecord } from "../../src/upkeep/pause-record.ts";
import type { ScheduledTaskState } from "../../src/upkeep/scheduled-work.ts";
import { createUpdatePause } from "../../src/upkeep/update-pause.ts";
import { work } from "../../src/work/feature.ts";
import { brandOf, openMatter, promptOf, settled, startWithModel, timelineOf } from "../runs/run-kit.ts";

const NEVER = () => new Promise<never>(() => undefined);
const DONE = { text: "找到了" };

test("a paused run goes on after the restart, and only once", async (t) => {
  const { server, owner, model } = await startWithModel(t, [NEVER, DONE]);
  const { person_id, assignment_id } = owner;
  const { matter } = await dataOf(owner.post<{ matter: { id: string } }>("/v1/matters", { title: "巡检" }));
  await (await brandOf(server).use(work)).work.run(matter.id, { person_id, assignment_id, brief: "数一数台灯" });
  await model.received(1);
  const readiness = await dataOf(owner.get<UpdateReadinessView>("/v1/update/readiness"));
  assert.deepEqual([readiness.idle, readiness.items[0]], [false, { kind: "output", title: "巡检" }]);
  assert.equal((await (await server.addPerson()).post("/v1/update/pause")).status, 403);

  await dataOf(owner.post("/v1/update/pause", { to: "2.0.0" }));
  const file = join(server.dataDir, "update-pause.json");
  const record = readFileSync(file, "utf8");
  assert.doesNotMatch(record, /台灯/);
  await server.restart();
  await server.waitForEvent("run.completed");
  assert.match(promptOf(await model.received(2)), /数一数台灯/);
  assert.equal((await settled(owner, matter.id)).at(-1)?.text, DONE.text);
  await until(() => !existsSync(file));

  // As after a kill between resuming and deleting the record.
  writeFileSync(file, record);
  await server.restart();
  await until(() => !existsSync(file));
  assert.equal(brandOf(server).events.read({ types: ["run.started"] }).length, 2);
});

test("without a restart, resuming lets the runs go on", async (t) => {
  const { server, owner, model } = await startWithModel(t, [NEVER, DONE]);
  const resume = () => dataOf(owner.post<UpdateResumeSummary>("/v1/update/resume"));
  const { id } = await openMatter(owner, "找一盏灯");
  await model.received(1);
  for (let time = 0; time < 2; time += 1) await dataOf(owner.post("/v1/update/pause"));
  assert.deepEqual(await resume(), { at: server.now(), runs: 1, failed: 0, reran: 0, caught_up: 0 });
  assert.match(promptOf(await model.received(2)), /找一盏灯/);
  assert.equal((await settled(owner, id)).at(-1)?.text, DONE.text);
  assert.equal((await resume()).runs, 0);
});

test("a run that was killed while it was being paused is resumed, and not told that it failed", async (t) => {
  const server = await startChildServer(t);
  const { owner } = server;
  const model = await addModelSource(t, owner, { answers: [NEVER, DONE] });
  const { id, run_id } = await openMatter(owner, "找一盏灯");
  await model.received(1);
  await server.kill();
  const record = { version: 1, paused_at: server.now(), runs: [{ run_id, workspace_id: owner.workspace_id }] };
  writeFileSync(join(server.dataDir, "update-pause.json"), JSON.stringify(record));
  await server.restart();
  await server.waitForEvent("run.completed");
  assert.deepEqual(
    (await timelineOf(owner, id)).filter(({ failed }) => failed),
    [],
  );
});

test("the pause holds the scheduler, waits ten seconds for its tasks, and records those that didn't end", async () => {
  const clock = new FixedClock(START_TIME);
  const soon = "2026-03-02T02:01:00.000Z";
  const quick = { id: "quick", handler: "sweep", isBackground: true, isRunning: true };
  const tasks: ScheduledTaskState[] = [
    quick,
    { id: "slow", isBackground: false, isRunning: true },
    { id: "due", title: "早报", isBackground: false, isRunning: false, next_fire_at: soon },
    { id: "later", isBackground: false, isRunning: false, next_fire_at: "2026-03-03T02:00:00.000Z" },
    { id: "idle", isBackground: true, isRunning: false, next_fire_at: soon },
  ];
  const written: (PauseRecord | null)[] = [];
  const [holds, reports]: [boolean[], string[]] = [[], []];
  const pause = createUpdatePause({
    runs: () => [{ title: "A run", run: { run_id: "r1", workspace_id: "w" } }],
    pauseRun: () => Promise.reject(new Error("stuck")),
    resumeRuns: async (runs) => ({ runs: runs.length, failed: 0 }),
    schedule: () => ({
      tasks: () => tasks,
      hold: (on) => void holds.push(on),
      catchUp: async ({ interrupted }) => ({ reran: interrupted.length, caught_up: 3 }),
    }),
    record: { read: () => written.at(-1) ?? null, write: (record) => void written.push(record) },
    clock,
    async sleep(ms) {
      clock.advance(ms);
      quick.isRunning = false;
    },
    log: () => undefined,
    report: (what) => void reports.push(what),
  });

  assert.deepEqual(
    (await pause.readiness()).items.map(({ title }) => title),
    ["A run", "slow", "早报", "sweep"],
  );
  assert.deepEqual(await pause.pause({}), { paused: { output: 1, background: 1, scheduled: 2 } });
  assert.equal(clock.now(), "2026-03-02T02:00:10.000Z");
  assert.deepEqual(
    written.map((record) => record?.interrupted),
    [["quick", "slow"], ["slow"]],
  );
  assert.deepEqual(reports, ["暂停运行没成：r1"]);
  await pause.pause({});
  assert.equal(written.at(-1)?.paused_at, START_TIME);
  assert.deepEqual(await pause.resumeAfterRestart(), { at: clock.now(), runs: 1, failed: 0, reran: 1, caught_up: 3 });
  assert.deepEqual([holds, written.at(-1)], [[true, true, false], null]);
});
