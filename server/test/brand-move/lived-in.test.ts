/*
 * Fills one brand through the HTTP API with knowledge, memory, a skill overlay, a cap and a
 * schedule, then reads everything back after each upheaval. The same list of paths and texts
 * serves as the yardstick on the source server and on the target. Key rotation, restore and import
 * are each followed by a restart before anything is read. Scheduled work is compared by handler
 * names, taken once from the source before the export.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import { systemClock } from "@plenvaro/core";
import type { ScheduledTask } from "@plenvaro/schedule/scheduling";
import { requestRestore } from "@plenvaro/server";
import { dataOf, givePosition, startTestServer, type Client, type InProcessServer } from "@plenvaro/server/testing";
import { schedule } from "../../src/schedule/feature.ts";
import { addAgent, REMINDER } from "../automation/kit.ts";
import { backUp } from "../backup/backup-kit.ts";
import { ownerIn, resultOf } from "./move-kit.ts";

const SKILL = "/v1/skills/customer-care";

/** Where each feature shows what was put into it. */
const SHOWN = [
  ["/v1/knowledge/search?q=lantern", "lantern burns"],
  ["/v1/knowledge/gaps", "能开发票吗"],
  ["/v1/memory?tier=company", "落款用 Mia"],
  [SKILL, "先说抱歉"],
  ["/v1/schedules", "看库存"],
  ["/v1/auto-reply-cap", '"daily_cap":7'],
] as const;

/**
 * Each step waits for the one before, and dataOf unwraps each answer of the API. A text entered
 * here has to match its entry in SHOWN, or assertAllShown fails.
 */
async function startLivedIn(t: TestContext) {
  const server = await startTestServer(t);
  const { owner } = server;
  await givePosition(server, owner, "customer-care");
  const ask = await addAgent(t, owner);
  await ask("每个工作日九点提醒我看库存", "schedule_create", REMINDER);
  const statement = "The lantern burns for nine hours.";
  const fact = await dataOf(
    owner.post<{ id: string }>("/v1/knowledge/cards", { subject: { type: "faq", key: "lantern" }, statement }),
  );
  await dataOf(owner.post(`/v1/knowledge/cards/${fact.id}/activate`));
  await dataOf(owner.post("/v1/knowledge/gaps", { question: "能开发票吗？" }));
  await dataOf(owner.post("/v1/memory", { tier: "company", body: "落款用 Mia" }));
  const ops = [{ op: "append", section_id: "own", heading: "规矩", body: "先说抱歉" }];
  await dataOf(owner.put(`${SKILL}/overlay`, { ops, base_version: "1.0.0", version: 0 }));
  await dataOf(owner.put("/v1/auto-reply-cap", { daily_cap: 7 }));
  await server.advance(0);
  return { server, owner };
}

async function assertAllShown(person: Client): Promise<void> {
  for (const [path, text] of SHOWN) assert.match(JSON.stringify(await dataOf(person.get(path))), new RegExp(text));
}

/**
 * Opens the scheduler anew on each call, because the tests restart the server between calls. The
 * list is narrowed to one workspace, since the target holds several brands by the second round.
 */
async function tasksIn(server: InProcessServer, workspace_id: string): Promise<ScheduledTask[]> {
  await server.advance(0);
  return (await server.inside.shared(schedule).open()).scheduler.list({ workspace_id });
}

test("what a brand has learned and scheduled outlasts a new key, a restore, a move and a copy", async (t) => {
  const { server, owner } = await startLivedIn(t);
  await assertAllShown(owner);
  await dataOf(owner.post("/v1/secrets/rotate", { new_key: "b2".repeat(32) }));
  await server.restart();
  await assertAllShown(owner);
  // The argument is evaluated first, so the backup is taken after the key rotation and already
  // contains what the new key protects.
  requestRestore({ dataDir: server.dataDir, backup: (await backUp(owner)).out, clock: systemClock });
  await server.restart();
  await assertAllShown(owner);
  // Sorted, because only the set of jobs and their number matter. A job that an import doubled or
  // dropped changes the list. Tasks without a handler count too, as "undefined".
  const handlersIn = async (...where: Parameters<typeof tasksIn>) =>
    (await tasksIn(...where)).map(({ handler }) => String(handler)).sort();
  const handlers = await handlersIn(server, owner.workspace_id);
  const { files } = await resultOf(owner, "export", { password: "correct" });

  const target = await startTestServer(t);
  // The rounds build on each other: the first brings the brand in, "copy" puts a second one beside
  // it, and "replace" overwrites the one that is there. The workspace id is taken from each
  // result, since a copy gets its own.
  for (const existing of [undefined, "copy", "replace"]) {
    const { workspace_id } = await resultOf(target.owner, "import", { files, password: "correct", existing });
    await target.restart();
    await assertAllShown(ownerIn(target, workspace_id));
    assert.deepEqual(await handlersIn(target, workspace_id), handlers, existing);
  }
  assert.deepEqual([...server.reports, ...target.reports], []);
});
