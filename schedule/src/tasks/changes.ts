/*
 * Carries out the changes a caller can make to a stored task. Each one checks first, then saves
 * the whole record and announces it last, so a refused change leaves neither a saved record nor an
 * event.
 */
import { definedOf } from "../events.ts";
import { ScheduleError } from "../schedule-error.ts";
import { firstFireAt, latestMissed, nextFireAt } from "./fire-times.ts";
import { announce, requireTask, saveTask, type SchedulerOptions } from "./scheduler-options.ts";
import type { ScheduledTask, TaskInput, TaskPatch } from "./task.ts";

export function scheduleTask(options: SchedulerOptions, input: TaskInput & { id: string }): ScheduledTask {
  const now = options.clock.now();
  const { id, state = "active", fire_count = 0, created_by, title } = input;
  // This also checks the trigger, so a bad one throws before anything is saved.
  const next_fire_at = firstFireAt(input.trigger, Date.parse(now), options.rules);
  if (options.store.getTask(id)) throw new ScheduleError("conflict", `定时任务 id 已存在：${id}`, { id });
  const task = saveTask(options, { ...input, state, fire_count, next_fire_at, created_at: now, updated_at: now });
  announce(options, "created", task, { next_fire_at, created_by, title });
  return task;
}

export function updateTask(options: SchedulerOptions, id: string, patch: TaskPatch): ScheduledTask {
  const before = unended(requireTask(options, id), "改不了");
  const nowMs = Date.parse(options.clock.now());
  // Without a new trigger the stored time stands, so a changed title doesn't shift the schedule.
  const next_fire_at = patch.trigger ? firstFireAt(patch.trigger, nowMs, options.rules) : before.next_fire_at;
  const task = saveTask(options, { ...before, ...definedOf(patch), next_fire_at });
  announce(options, "updated", task, { next_fire_at });
  return task;
}

export function pauseTask(options: SchedulerOptions, id: string): ScheduledTask {
  const before = unended(requireTask(options, id), "停不了");
  // The stored next_fire_at stays, because resumeTask needs it to tell what was missed. A handler
  // already at work isn't aborted by this.
  const task = saveTask(options, { ...before, state: "paused", lease: undefined });
  announce(options, "paused", task);
  return task;
}

/** What was missed during the pause fires once, at the next beat, unless `catch_up` is false. */
export function resumeTask(options: SchedulerOptions, id: string, { catch_up = true } = {}): ScheduledTask {
  const before = requireTask(options, id);
  const { state, trigger, next_fire_at: stored } = before;
  if (state !== "paused") throw new ScheduleError("conflict", `这条定时任务不是暂停中：${id}`, { state });
  const resumed = (next_fire_at: string | undefined, catch_up_for?: string): ScheduledTask => {
    const task = saveTask(options, { ...before, state: "active", next_fire_at });
    announce(options, "resumed", task, { next_fire_at, catch_up_for });
    return task;
  };

  const now = options.clock.now();
  const nowMs = Date.parse(now);
  if (stored !== undefined && Date.parse(stored) > nowMs) return resumed(stored);
  // Being due now, it is picked up by the next beat. An hourly interval stored for 09:00 and
  // resumed at 11:30 gets 11:30 as its next time and 11:00 as catch_up_for.
  if (stored !== undefined && catch_up) return resumed(now, latestMissed(trigger, stored, nowMs, options.rules));
  // Counted from now, so the same hourly interval without catch-up fires next at 12:30.
  return resumed(nextFireAt(trigger, nowMs, options.rules));
}

export function cancelTask(options: SchedulerOptions, id: string): ScheduledTask {
  const before = requireTask(options, id);
  // Cancelling twice is harmless: the second call saves and announces nothing.
  if (before.state === "cancelled") return before;
  const task = saveTask(options, { ...before, state: "cancelled", lease: undefined, next_fire_at: undefined });
  announce(options, "cancelled", task);
  return task;
}

/**
 * Guards update and pause; cancelTask does without it, so a "done" task can still be cancelled.
 */
function unended(task: ScheduledTask, refusal: string): ScheduledTask {
  const { id, state } = task;
  if (state !== "cancelled" && state !== "done") return task;
  throw new ScheduleError("conflict", `已结束的定时任务${refusal}：${id}`, { state });
}
