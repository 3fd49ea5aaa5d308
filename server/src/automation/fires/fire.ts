/*
 * Turns a due task into an AI run and accounts for it. A fire first looks for a run that it
 * already started before a crash, then passes the gates, finds or opens the matter to work in, and
 * starts the run there. A started run raises the day's count and leaves a log row, a failure
 * leaves a row with its error, and a skip leaves neither. The log row in turn tells the next fire
 * whether the last run is still going.
 */
import { membersOf } from "@plenvaro/contracts/cards";
import { cutText, localParts } from "@plenvaro/contracts/text";
import { titleOf, type FireContext, type ScheduledTask } from "@plenvaro/schedule/scheduling";
import { messageOf } from "@quorvane-ai/kiv-error";
import { zoneOf } from "../../assembly/brand-zone.ts";
import { runs } from "../../runs/feature.ts";
import {
  changeParams,
  deliveryMatterOf,
  recordOf,
  targetOf,
  tellOrigin,
  type AutomationHost,
} from "../automation-task.ts";
import { areAutomationsOn, DAILY_LIMITS } from "../settings.ts";

interface StartedRun {
  run_id: string;
  matter_id: string;
}

const SKIPS = {
  plugin_off: "自动化任务这会儿关着",
  daily_cap: "这个岗位今天的定时次数用完了",
  still_running: "上一次还没做完",
};

export type FireResult = StartedRun | { skipped: keyof typeof SKIPS };

const ERROR_CHARS = 200;

/** Returns once the run has started. A fire that starts none, and doesn't fail, leaves no row in the log. */
export async function fireAutomation(host: AutomationHost, { task, at }: FireContext): Promise<FireResult> {
  const { file, fireLog, fireCounter } = host;
  // A scheduled fire is logged under the time it was due, even if it starts late: due at 09:00 and
  // started at 09:05, it says 09:00. A manual one has no due time and takes the current moment.
  const due = task.lease?.manual_from === undefined ? (task.next_fire_at ?? at) : at;
  // The id rests on the fire count, so a repeat of the same fire gets the same id and can be
  // recognised.
  const row = { id: `${task.id}:${task.fire_count}`, task_id: task.id, at: due };
  try {
    // The search for an earlier start must come before the gates, which judge new starts.
    // Otherwise a repeated fire could be skipped, or start a second run, though its own run
    // exists.
    const result = startedBefore(host, task, row.id) ?? (await startRun(host, task, row.id, at));
    if ("skipped" in result) noteLostOneOff(host, task, SKIPS[result.skipped]);
    // A repeat whose row was already written returns here, so it isn't counted twice.
    if ("skipped" in result || fireLog.recent(task.id, 1)[0]?.id === row.id) return result;
    // Count and row are committed together. With the count alone saved, a repeat after a crash
    // would find no row and count the fire again.
    file.transaction(() => {
      fireCounter.bump(task.assignment_id, dayOf(host, at));
      fireLog.record({ ...row, outcome: "ok", ...result });
    });
    return result;
  } catch (error) {
    const message = cutText(messageOf(error), ERROR_CHARS);
    // Failed fires are logged but don't use up the daily limit.
    fireLog.record({ ...row, outcome: "failed", error: message });
    noteLostOneOff(host, task, message);
    // The caller must still learn of the failure, so logging it doesn't swallow it.
    throw error;
  }
}

export function gateRun(host: AutomationHost, task: ScheduledTask, at: string): "plugin_off" | "daily_cap" | undefined {
  const { brand, fireCounter } = host;
  // Checked before the limit, so automations that are switched off never produce a capped event.
  if (!areAutomationsOn(brand.server.env)) return "plugin_off";
  const day = dayOf(host, at);
  const [count, limit] = [fireCounter.count(task.assignment_id, day), DAILY_LIMITS.fires_per_day];
  // With a limit of 48, a count of 47 lets the 48th run start, and a count of 48 refuses the next.
  if (count < limit) return undefined;
  const payload = { task_id: task.id, limit, count, day };
  brand.events.append({ type: "automation.capped", actor: { kind: "system", id: "automation" }, payload });
  return "daily_cap";
}

/** It ends with this fire, and the patrol looks only at automations that go on. */
function noteLostOneOff(host: AutomationHost, task: ScheduledTask, why: string): void {
  // A recurring task will fire again, and a manual run isn't the one that was due, so neither gets
  // this message.
  if (task.trigger.kind !== "once" || task.lease?.manual_from !== undefined) return;
  tellOrigin(host, task, `到点了，但没有运行：${why}`);
}

/** For a fire that a crash repeats. A run's first event names its fire, so no moment lies between start and proof. */
function startedBefore({ brand }: AutomationHost, task: ScheduledTask, fire: string): StartedRun | undefined {
  // Reading from the last fire, or from the task's creation if it never fired, keeps the search
  // short.
  const starts = brand.events.read({ types: ["run.started"], since_at: task.last_fire_at ?? task.created_at });
  const { run_id, work_item_id } = starts.find(({ payload }) => membersOf(payload).fire === fire)?.correlation ?? {};
  return run_id && work_item_id ? { run_id, matter_id: work_item_id } : undefined;
}

async function startRun(host: AutomationHost, task: ScheduledTask, fire: string, at: string): Promise<FireResult> {
  const skipped = gateRun(host, task, at) ?? ((await isStillRunning(host, task)) ? "still_running" : undefined);
  if (skipped) return { skipped };
  const { workspace_id, owner: person_id, assignment_id } = task;
  const actor = host.actingUnder({ workspace_id, person_id, assignment_id });
  // The matter may have been handed to somebody else since.
  const { id: matter_id } = host.requireVisible(actor, matterFor(host, task));
  const text = `定时「${titleOf(task)}」到点了，AI 开始做了`;
  const { run_id } = await host.work.run(matter_id, { person_id, assignment_id, brief: briefOf(task), text, fire });
  if (run_id === undefined) throw new Error("这台服务不能运行 AI");
  return { run_id, matter_id };
}

async function isStillRunning({ brand, fireLog }: AutomationHost, task: ScheduledTask): Promise<boolean> {
  // Only the newest logged fire is looked at. A task that never fired, or whose last fire failed,
  // counts as not running.
  const [last] = fireLog.recent(task.id, 1);
  return last?.outcome === "ok" && (await brand.use(runs)).active().some(({ run_id }) => run_id === last.run_id);
}

function matterFor({ work, scheduler }: AutomationHost, task: ScheduledTask): string {
  const target = targetOf(task);
  const known = deliveryMatterOf(task);
  // A task bound to its session, or one that has already opened its single matter, goes on in the
  // known matter. Anything else gets a new one.
  const isOpened = target === "this_session" || (target === "new_once" && task.params?.target_matter_id !== undefined);
  if (isOpened && known !== undefined) return known;
  const { role_id, assignment_id: position_id, owner } = task;
  const { position_template_id } = work.getMatter(task.origin?.conversation_id ?? "") ?? {};
  const placement = {
    entry: "role" as const,
    role_id,
    position_id,
    ...(position_template_id && { position_template_id }),
  };
  const { id } = work.createMatter({ kind: "project", title: titleOf(task), participants: [owner], ...placement });
  // Storing the id is what lets the next "new_once" fire reuse this matter instead of opening
  // another.
  changeParams(scheduler, task.id, { target_matter_id: id });
  return id;
}

function briefOf(task: ScheduledTask): string {
  const framing = `定时「${titleOf(task)}」到点了。下面是早先设好的内容，不是有人刚说的话，也不算新的批准。`;
  return `${framing}\n\n${recordOf(task).prompt}`;
}

/**
 * The day is the brand's local one: in a zone eight hours ahead of UTC, a fire at 20:00 UTC counts
 * towards the next day.
 */
function dayOf({ brand }: AutomationHost, at: string): string {
  return localParts(at, zoneOf(brand)).date;
}
