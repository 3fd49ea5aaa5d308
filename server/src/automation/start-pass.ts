/*
 * Brings a workspace's automations up to date when the server starts. It applies card decisions,
 * adopts pending tasks that a user asked for, moves old timing records to the new form, and asks
 * for approvals that have no card. Each step lists the tasks afresh, so it sees what the earlier
 * ones changed.
 */
import { isAwaitingApproval } from "../schedule/index.ts";
import { adoptTask, askApproval, followCard } from "./approval.ts";
import { madeByUser } from "./asked.ts";
import { liveAutomations, logOperation, recordOf, type AutomationHost } from "./automation-task.ts";
import { storedRecord, triggerOf } from "./timing/records.ts";
import { upgradeToRRule } from "./timing/upgrade.ts";

/** Decisions come first: nothing that a person refused may be adopted. */
export async function passAtStart(host: AutomationHost): Promise<void> {
  for (const { approval } of liveAutomations(host)) if (approval !== undefined) followCard(host, approval);
  await adoptPending(host);
  migrateLegacy(host);
  // A crash came between the task and its card.
  const cardless = liveAutomations(host).filter((task) => isAwaitingApproval(task) && task.approval === undefined);
  for (const task of cardless) await askApproval(host, task);
}

async function adoptPending(host: AutomationHost): Promise<void> {
  for (const task of liveAutomations(host)) {
    // Only a paused task that awaits approval and was made by a user is adopted. Others keep
    // waiting for a decision.
    if (task.state !== "paused" || !isAwaitingApproval(task) || !madeByUser(host, task)) continue;
    await adoptTask(host, task);
    logOperation(host, { tool: "adopt_pending", outcome: "adopted", task_id: task.id });
  }
}

function migrateLegacy(host: AutomationHost): void {
  const nowMs = Date.parse(host.brand.clock.now());
  for (const task of liveAutomations(host)) {
    const { id, state, params } = task;
    const old = recordOf(task);
    const scheduledAt = task.next_fire_at ?? old.scheduledAt;
    const dueMs = Date.parse(scheduledAt);
    // A new trigger would drop the fire that is owed.
    if (state === "running" || (state !== "paused" && dueMs <= nowMs)) continue;
    // Counts from the later of now and the due time: a paused task that was due yesterday starts
    // from now, one due tomorrow from tomorrow.
    const record = upgradeToRRule({ ...old, scheduledAt }, Math.max(nowMs, dueMs));
    // No record means there is nothing to upgrade, and the task stays as it is.
    if (!record) continue;
    const upgraded = { ...params, official: storedRecord(record), migrated_from: old.kind };
    host.scheduler.update(id, { trigger: triggerOf(record), params: upgraded });
    logOperation(host, { tool: "migrate_rrule", outcome: "migrated", task_id: id, from: old.kind });
  }
}
