import { isDeepStrictEqual } from "node:util";
import { nextFireAt } from "./fire-times.ts";
import { saveTask, type SchedulerOptions } from "./scheduler-options.ts";
import type { ScheduledTask, TaskState } from "./task.ts";

/** Records a fire on the task as it is by now: a pause, a cancel or a new time that came during the fire stays. */
export function settle(options: SchedulerOptions, fired: ScheduledTask, at: string, error?: string): ScheduledTask {
  const task = options.store.getTask(fired.id);
  if (!task) return fired;
  const manualFrom = fired.lease?.manual_from;
  const keepsTime = manualFrom !== undefined || task.state === "cancelled" || wasRetimed(fired, task, at);
  const next_fire_at = keepsTime ? task.next_fire_at : nextFireAt(task.trigger, Date.parse(at), options.rules);
  const ending = error === undefined ? "done" : "failed";
  const state = [task.state, manualFrom].find(isStandstill) ?? (next_fire_at === undefined ? ending : "active");
  const record = { last_fire_at: at, fire_count: task.fire_count + 1, last_error: error };
  return saveTask(options, { ...task, ...record, state, next_fire_at, lease: undefined });
}

/** For a fire that didn't come about, or was cut short: the task is as it was before, and so is due again. */
export function putBack(options: SchedulerOptions, fired: ScheduledTask): ScheduledTask {
  const task = options.store.getTask(fired.id) ?? fired;
  if (!task.lease) return task;
  const { manual_from, payload } = task.lease;
  // Its event won't come again. With an expired lease, a later beat repeats the fire.
  if (payload) return saveTask(options, { ...task, lease: { payload, until: options.clock.now() } });
  return saveTask(options, { ...task, state: manual_from ?? "active", lease: undefined });
}

/** A resume during the fire makes the task due for the very occurrence that is firing: that is no new time. */
function wasRetimed(fired: ScheduledTask, task: ScheduledTask, at: string): boolean {
  if (!isDeepStrictEqual(task.trigger, fired.trigger)) return true;
  const { state, next_fire_at } = task;
  return state !== "active" && next_fire_at !== undefined && Date.parse(next_fire_at) > Date.parse(at);
}

function isStandstill(state: TaskState | undefined): boolean {
  return state === "paused" || state === "pending" || state === "cancelled";
}
