import type { JsonObject } from "@plenvaro/contracts";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { instantOf } from "../instants.ts";
import { ScheduleError } from "../schedule-error.ts";
import { isDue } from "../store/schedule-store.ts";
import type { Dispatcher, Fire, FireOutcome } from "./dispatcher.ts";
import { nextFireAt } from "./fire-times.ts";
import { announce, requireTask, saveTask, type SchedulerOptions } from "./scheduler-options.ts";
import type { ScheduledTask } from "./task.ts";

const MISFIRE_TOLERANCE_MS = 5 * MINUTE_MS;
const DEFAULT_CONCURRENCY = 4;

/**
 * Brands side by side, and the tasks of one brand one after another. A brand that an earlier beat is still serving is
 * left out, and one that it hasn't reached yet is taken over. The outcomes are in the order of their times.
 */
export async function runDue(options: SchedulerOptions, dispatcher: Dispatcher, now: string): Promise<FireOutcome[]> {
  instantOf(now, "tick 的 now");
  const due = options.store.dueTasks(now);
  const outcomes = new Map<string, FireOutcome>();
  const brands = Map.groupBy(due, ({ workspace_id }) => workspace_id).entries();
  const lane = async (): Promise<void> => {
    for (const [workspace_id, tasks] of brands) {
      if (dispatcher.busyBrands.has(workspace_id)) continue;
      dispatcher.busyBrands.add(workspace_id);
      const fired = fireInTurn(options, dispatcher, tasks, now);
      for (const outcome of await fired.finally(() => dispatcher.busyBrands.delete(workspace_id))) {
        outcomes.set(outcome.task.id, outcome);
      }
    }
  };
  // The lanes share one iterator, so each brand is taken by exactly one of them.
  await Promise.all(Array.from({ length: Math.max(1, options.concurrency ?? DEFAULT_CONCURRENCY) }, lane));
  return due.flatMap(({ id }) => outcomes.get(id) ?? []);
}

async function fireInTurn(options: SchedulerOptions, dispatcher: Dispatcher, tasks: ScheduledTask[], now: string) {
  const fires = tasks.flatMap((task) => markIfDue(options, dispatcher, task, now) ?? []);
  const outcomes: FireOutcome[] = [];
  for (const fire of fires) {
    const failed = (error: unknown) => giveUp(options, dispatcher, fire.task, error);
    const outcome = await dispatcher.dispatch(fire).catch(failed);
    if (outcome) outcomes.push(outcome);
  }
  return outcomes;
}

/** Never moves the schedule. */
export async function runNow(options: SchedulerOptions, dispatcher: Dispatcher, id: string): Promise<FireOutcome> {
  const task = requireTask(options, id);
  const at = options.clock.now();
  const refusal = (why: string) => new ScheduleError("conflict", `${why}：${id}`, { id });
  if (task.state === "cancelled") throw refusal("已取消的定时任务跑不了");
  if (options.hold?.(task)) throw refusal("这条定时任务所在的品牌后台停着");
  if (dispatcher.leases.isTaken(task, at)) throw refusal("这条定时任务正在跑");
  const manual_from = task.lease?.manual_from ?? (task.state === "running" ? "active" : task.state);
  const outcome = await dispatcher.dispatch({
    task: dispatcher.leases.take(task, { manual_from }),
    at,
    misfired: false,
  });
  if (!outcome) throw refusal("服务正在关闭，这条定时任务没有跑");
  return outcome;
}

export interface Signal {
  workspace_id: string;
  type: string;
  /** For this fire it lies over the task's params. */
  payload?: JsonObject | undefined;
}

export async function signal(options: SchedulerOptions, dispatcher: Dispatcher, event: Signal): Promise<FireOutcome[]> {
  const { workspace_id, type, payload = {} } = event;
  const at = options.clock.now();
  const fires = options.store
    .listTasks({ workspace_id, event: type, state: ["active"] })
    .filter((task) => !options.hold?.(task) && !dispatcher.leases.isTaken(task, at))
    .map((task): Fire => ({ task: dispatcher.leases.take(task, { payload }), at, misfired: false }));
  const outcomes: FireOutcome[] = [];
  for (const fire of fires) {
    const outcome = await dispatcher.dispatch(fire);
    if (outcome) outcomes.push(outcome);
  }
  return outcomes;
}

function markFiring(options: SchedulerOptions, { leases }: Dispatcher, task: ScheduledTask, at: string) {
  if (leases.isTaken(task, at) || options.hold?.(task)) return undefined;
  const { manual_from, payload } = task.lease ?? {};
  const missed_at = manual_from === undefined && isMisfire(task, at) ? task.next_fire_at : undefined;
  if (missed_at !== undefined && task.misfire_policy === "skip") {
    const next_fire_at = nextFireAt(task.trigger, Date.parse(at), options.rules);
    const state = next_fire_at === undefined ? "done" : "active";
    const skipped = saveTask(options, { ...task, state, next_fire_at, lease: undefined });
    announce(options, "misfired", skipped, { policy: "skip", missed_at, next_fire_at });
    return undefined;
  }
  if (missed_at !== undefined) announce(options, "misfired", task, { policy: "run_once_now", missed_at });
  return { task: leases.take(task, { manual_from, payload }), at, misfired: missed_at !== undefined };
}

function isMisfire({ next_fire_at }: ScheduledTask, now: string): boolean {
  return next_fire_at !== undefined && Date.parse(now) - Date.parse(next_fire_at) > MISFIRE_TOLERANCE_MS;
}

/** One task that can't be handled must not keep all those after it from ever firing. */
function markIfDue(options: SchedulerOptions, dispatcher: Dispatcher, listed: ScheduledTask, now: string) {
  try {
    // While its brand waited for a lane, a later beat may have fired it, or a person changed it.
    const task = options.store.getTask(listed.id);
    return task && isDue(task, now) && !dispatcher.isStopped ? markFiring(options, dispatcher, task, now) : undefined;
  } catch (error) {
    return giveUp(options, dispatcher, listed, error);
  }
}

/** Its lease runs out, and a later beat tries again. */
function giveUp(
  { report }: SchedulerOptions,
  { leases }: Dispatcher,
  { id }: ScheduledTask,
  error: unknown,
): undefined {
  leases.release(id);
  report(error);
}
