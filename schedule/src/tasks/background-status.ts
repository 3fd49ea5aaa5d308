/*
 * Condenses the tasks of one workspace into a single status record. The task list is first
 * narrowed to that workspace, and the counts, times and latest error are then all drawn from the
 * narrowed list. Whether the background work is halted or stopped comes from the caller, not from
 * the tasks.
 */
import { cutText } from "@plenvaro/contracts/text";
import { type ScheduledTask, type TaskState, titleOf } from "./task.ts";

export interface BackgroundStatus {
  workspace_id: string;
  state: "running" | "halted" | "stopped";
  scheduled: number;
  last_run_at?: string | undefined;
  next_run_at?: string | undefined;
  errors: number;
  last_error?: { task_id: string; title: string; message: string; at?: string | undefined } | undefined;
}

export interface BackgroundFacts {
  workspace_id: string;
  stopped: boolean;
  halted: boolean;
  exclude?(task: ScheduledTask): boolean;
}

const LIVE: ReadonlySet<TaskState> = new Set(["active", "running"]);
/** Whoever paused or cancelled a task has dealt with its error. */
const ERRORED: ReadonlySet<TaskState> = new Set(["active", "running", "failed"]);
const LONGEST_MESSAGE = 160;

export function brandBackgroundStatus(all: readonly ScheduledTask[], facts: BackgroundFacts): BackgroundStatus {
  const { workspace_id, stopped, halted } = facts;
  const tasks = all.filter((task) => task.workspace_id === workspace_id && !facts.exclude?.(task));
  const live = tasks.filter(({ state }) => LIVE.has(state));
  const errored = tasks.filter(({ state, last_error }) => ERRORED.has(state) && last_error !== undefined);
  // Newest fire first. A task with an error but no fire time counts as "" and so sorts last.
  const [latest] = errored.toSorted((a, b) => (b.last_fire_at ?? "").localeCompare(a.last_fire_at ?? ""));
  // Paused and ended tasks count here too, while the next run looks at live ones only.
  const lastFires = tasks.flatMap(({ last_fire_at }) => last_fire_at ?? []);
  const nextFires = live.flatMap(({ next_fire_at }) => next_fire_at ?? []);
  // Stopped outranks halted when both are set.
  const unlessStopped = halted ? "halted" : "running";
  return {
    workspace_id,
    state: stopped ? "stopped" : unlessStopped,
    scheduled: live.length,
    last_run_at: lastFires.sort().at(-1),
    next_run_at: nextFires.sort().at(0),
    errors: errored.length,
    last_error: latest && errorOf(latest),
  };
}

function errorOf(task: ScheduledTask): BackgroundStatus["last_error"] {
  const { id, last_error = "", last_fire_at } = task;
  // A message of exactly 160 is kept whole; from 161 on it is cut and marked with an ellipsis.
  const message = last_error.length > LONGEST_MESSAGE ? `${cutText(last_error, LONGEST_MESSAGE)}…` : last_error;
  return { task_id: id, title: titleOf(task), message, at: last_fire_at };
}
