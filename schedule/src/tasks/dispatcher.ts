import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { isRecord, waitFor } from "@quorvane-ai/kiv-util-values";
import { failureOf, type Failure, ScheduleError } from "../schedule-error.ts";
import { Leases } from "./leases.ts";
import { announce, type FireContext, type Handler, type SchedulerOptions } from "./scheduler-options.ts";
import { putBack, settle } from "./settle.ts";
import type { ScheduledTask } from "./task.ts";

/** A task that has taken its lease. */
export type Fire = Omit<FireContext, "signal">;

type Ending = { ok: true; result?: unknown } | { ok: false; error: Failure };

export type FireOutcome = Ending & { task: ScheduledTask; misfired: boolean };

/** A handler that hangs holds up the other tasks of its brand until then. */
const DEADLINE_MS = 10 * MINUTE_MS;

/** Calls the handlers, and records on each task what came of it. */
export class Dispatcher {
  readonly leases: Leases;
  /** Those whose due tasks a beat is working through. */
  readonly busyBrands = new Set<string>();
  private readonly options: SchedulerOptions;
  private readonly handlers = new Map<string, Handler>();
  private readonly stopping = new AbortController();
  private readonly underWay = new Set<Promise<unknown>>();

  constructor(options: SchedulerOptions) {
    this.options = options;
    this.leases = new Leases(options);
  }

  get isStopped(): boolean {
    return this.stopping.signal.aborted;
  }

  register(name: string, handler: Handler): void {
    if (this.handlers.has(name)) throw new Error(`The handler "${name}" is registered twice.`);
    this.handlers.set(name, handler);
  }

  /** Nothing for a task that was paused, cancelled or held while it waited for its turn. */
  async dispatch(fire: Fire): Promise<FireOutcome | undefined> {
    const { store, hold } = this.options;
    const { task } = fire;
    if (this.isStopped || store.getTask(task.id)?.state !== "running" || hold?.(task)) {
      this.leases.release(task.id);
      putBack(this.options, task);
      return undefined;
    }
    const outcome = this.fire(fire);
    this.underWay.add(outcome);
    return outcome.finally(() => this.underWay.delete(outcome));
  }

  /** Tells the handlers to stop, and waits for them. */
  async stop(): Promise<void> {
    this.stopping.abort();
    await Promise.allSettled(this.underWay);
    this.leases.releaseAll();
  }

  private async fire(fire: Fire): Promise<FireOutcome> {
    const { options } = this;
    const { task, at, misfired } = fire;
    const isDeferred = task.lease?.manual_from === undefined && options.deferFired?.(task) === true;
    if (!isDeferred) announce(options, "fired", task);
    const ending = await this.callInTime(fire);
    if (!ending.ok && this.isStopped) return { ...ending, misfired, task: putBack(options, task) };

    const work_done = ending.ok ? quietDone(ending.result) : undefined;
    if (isDeferred && work_done !== 0) announce(options, "fired", task, { work_done });
    return { ...ending, misfired, task: settle(options, task, at, ending.ok ? undefined : ending.error.message) };
  }

  private async callInTime({ task, ...fire }: Fire): Promise<Ending> {
    const { deadlineMs = DEADLINE_MS } = this.options;
    const deadline = new AbortController();
    const timer = setTimeout(() => deadline.abort(), deadlineMs).unref();
    const signal = AbortSignal.any([deadline.signal, this.stopping.signal]);
    const payload = task.lease?.payload;
    const asFired = payload ? { ...task, params: { ...task.params, ...payload } } : task;
    const call = Promise.try(() => this.handlerOf(task)({ ...fire, task: structuredClone(asFired), signal }));
    // Only now, and not at the deadline: a handler that outlives it must not be overlapped by its next fire.
    const ended = call.finally(() => this.leases.release(task.id));
    try {
      return { ok: true, result: await waitFor(ended, deadline.signal) };
    } catch (error) {
      const late = { code: "timeout", message: `跑了 ${Math.ceil(deadlineMs / 1000)} 秒还没完` };
      return { ok: false, error: deadline.signal.aborted ? late : failureOf(error) };
    } finally {
      clearTimeout(timer);
    }
  }

  private handlerOf({ handler: name }: ScheduledTask): Handler {
    const handler = name === undefined ? this.options.remind : this.handlers.get(name);
    if (handler) return handler;
    throw new ScheduleError("not_implemented", `没有登记这个处理器：${name ?? ""}`, { handler: name ?? null });
  }
}

/** A result says with `work_done` that there was something to do. */
function quietDone(result: unknown): number {
  return isRecord(result) && typeof result.work_done === "number" ? result.work_done : 0;
}
