/*
 * One task is taken through its life with the real schedule service on JSON storage in a temporary
 * directory: created, wrongly edited, paused, listed, removed and looked up again. The steps build
 * on each other, as they share the task's id and its state. The tools are executed directly,
 * without a model.
 */
import assert from "node:assert/strict";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import type { Agent } from "@quorvane-ai/kiv-agent";
import { route, startHarness } from "@quorvane-ai/kiv-agent-loop/testing";
import { ScheduleService } from "@quorvane-ai/kiv-schedule";
import { Storage } from "@quorvane-ai/kiv-storage";
import * as domains from "@quorvane-ai/kiv-storage-domain";
import * as jsonStorage from "@quorvane-ai/kiv-storage-json";
import type { ToolExecution } from "@quorvane-ai/kiv-tools";
import * as scheduleTools from "../src/index.ts";

test("an agent manages tasks in their local time, and a subagent is refused", async (t) => {
  const { root, createAgent } = await startHarness(t);
  const directory = await mkdtemp(join(tmpdir(), "kiv-tool-schedule-"));
  // The directory is removed when the test ends, whether it passed or failed.
  t.after(() => rm(directory, { recursive: true }));
  await root.plugin(Storage);
  await root.plugin(jsonStorage, { root: directory });
  await root.plugin(domains, { backend: "json" });
  await root.plugin(ScheduleService);
  await root.plugin(scheduleTools);
  const lead = await createAgent();
  // The cast covers an execution that holds just the agent and the signal. An unregistered tool
  // would give undefined and fail at the first property that is read.
  const call = async (name: string, args: Record<string, string | boolean>, agent: Agent = lead) =>
    (await root.tools.get(name)?.execute(args, { agent, signal: t.signal } as ToolExecution)) as Record<
      string,
      unknown
    >;

  // The start lies so far ahead that the task cannot fall due during the test.
  const rrule = "DTSTART;TZID=Asia/Shanghai:29990115T093000\nRRULE:FREQ=DAILY";
  const created = await call("schedule_create", { title: "Tea", prompt: "Make tea.", rrule, target: "this_session" });
  const id = String(created.id);
  // The local time carries the offset of the rule's own zone, and involvedSessionIds is among the
  // fields that modelTask hides.
  assert.deepEqual([created.scheduledAtLocal, created.involvedSessionIds], ["2999-01-15T09:30:00+08:00", undefined]);
  // A rule without DTSTART is refused with a code instead of an exception.
  assert.equal((await call("schedule_edit", { id, rrule: "FREQ=DAILY" })).code, "invalid_rule");
  assert.equal((await call("schedule_edit", { id, active: false })).status, "paused");
  assert.equal((await call("schedule_list", { active: false })).total, 1);

  const child = await createAgent({ ...route, subagentDepth: 1 });
  assert.equal((await call("schedule_edit", { id, remove: true }, child)).code, "subagent_session");
  // This also proves that the subagent's attempt changed nothing: had the task been gone, the
  // answer would be a miss.
  assert.deepEqual(await call("schedule_edit", { id, remove: true }), { id, removed: true });
  assert.equal((await call("schedule_view", { id })).code, "schedule_not_found");
});
