import type { Clock } from "@plenvaro/core";
import { definedOf, type EventFacts, SCHEDULE_EVENTS, type ScheduleEvent } from "../events.ts";
import { notFound } from "../schedule-error.ts";
import type { ScheduleStore } from "../store/schedule-store.ts";
import type { RulesPort } from "./fire-times.ts";
import type { ScheduledTask } from "./task.ts";

export interface FireContext {
  /** As it was fired: its `next_fire_at` is the time at which it was due. */
  task: ScheduledTask;
  at: string;
  misfired: boolean;
  /** Aborted at the handler's deadline, and when the scheduler stops. */
  signal: AbortSignal;
}

/** It may be called again for the same fire after a crash. */
export type Handler = (context: FireContext) => unknown;

export interface SchedulerOptions {
  store: ScheduleStore;
  clock: Clock;
  emit(event: ScheduleEvent, task: ScheduledTask): void;
  /** For a beat that failed. */
  report: (error: unknown) => void;
  random?: () => number;
  rules?: RulesPort | undefined;
  /** True while the task's brand has its background work stopped. */
  hold?: (task: ScheduledTask) => boolean;
  /** Fires the tasks that name no handler. */
  remind?: Handler;
  /** For a task that writes `fired` only once its result says that there was something to do. */
  deferFired?(task: ScheduledTask): boolean;
  /** Called first in every beat. The fires don't wait for its promise. */
  onBeat?(now: string): unknown;
  intervalMs?: number;
  /** How many brands one beat fires side by side. */
  concurrency?: number;
  deadlineMs?: number;
}

export function requireTask({ store }: SchedulerOptions, id: string): ScheduledTask {
  const task = store.getTask(id);
  if (!task) throw notFound("定时任务", id);
  return task;
}

export function saveTask({ store, clock }: SchedulerOptions, task: ScheduledTask): ScheduledTask {
  const saved = definedOf({ ...task, updated_at: clock.now() });
  store.putTask(saved);
  return saved;
}

export function announce(
  options: SchedulerOptions,
  key: keyof typeof SCHEDULE_EVENTS,
  task: ScheduledTask,
  facts: EventFacts = {},
): void {
  const subject = { type: "scheduled_task", id: task.id };
  const payload = definedOf(facts);
  options.emit({ workspace_id: task.workspace_id, type: SCHEDULE_EVENTS[key], subject, payload }, task);
}
