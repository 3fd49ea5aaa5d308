/*
 * Runs the passes that deliver due tasks, and delivers a single task on request. `requestDrive`
 * sets a flag and starts a loop if none is running; the loop takes one slot of the task table's
 * queue per pass, and a pass ends by arming a timer that calls `requestDrive` again. `runNow` uses
 * the same queue, so it doesn't overlap a pass. The courier does the delivering and keeps the
 * executions that are still under way, which hold their tasks back from further deliveries. After
 * `stop`, neither a new loop nor a timer is started.
 */
import type { SessionId } from "@quorvane-ai/kiv-brand";
import { errorChain } from "@quorvane-ai/kiv-llm";
import { RemoteError } from "@quorvane-ai/kiv-rendix-protocol";
import type { ScheduleTask } from "@quorvane-ai/kiv-schedule-records";
import { MAX_TIMER_DELAY_MS } from "@quorvane-ai/kiv-util-timeout";
import type { Context } from "@quorvane-ai/trellon";
import type { ScheduleConfig } from "./config.ts";
import { Courier } from "./courier.ts";
import { type Destinations, sessionOf } from "./destinations.ts";
import { nextAdmissionAt } from "./receipts.ts";
import type { TaskTable } from "./task-table.ts";

/**
 * Gives the error that `runNow` throws for an archived session its code and the shape of its
 * details.
 */
declare module "@quorvane-ai/kiv-rendix-protocol" {
  interface RemoteErrorDetails {
    "schedule/target-archived": { sessionId: string };
  }
}

/** Decides when tasks are delivered: one pass at a time, and between passes one timer for the nearest of them. */
export class ScheduleRuntime {
  private readonly ctx: Context;
  private readonly tasks: TaskTable;
  private readonly destinations: Destinations;
  private readonly limits: ScheduleConfig;
  private readonly courier: Courier;
  private stopping = false;
  /**
   * Cleared just before a pass, so a request that comes during the pass is still seen after it.
   */
  private requested = false;
  /**
   * Set while a loop runs, which keeps a second one from starting beside it.
   */
  private loop: Promise<void> | undefined;
  /**
   * `dueAt` is the time that is wanted. The handle may fire earlier, because its delay is capped.
   */
  private timer: { readonly handle: NodeJS.Timeout; readonly dueAt: number } | undefined;

  constructor(ctx: Context, tasks: TaskTable, destinations: Destinations, limits: ScheduleConfig) {
    this.ctx = ctx;
    this.tasks = tasks;
    this.destinations = destinations;
    this.limits = limits;
    const onReleased = (): void => this.requestDrive();
    this.courier = new Courier({ ctx, tasks, destinations, retention: limits.retention, onReleased });
  }

  /** Requests that come during a pass are served by one more. */
  requestDrive(): void {
    if (this.stopping) return;
    this.requested = true;
    this.clearTimer();
    // Whoever asks is not the initiator of what gets delivered.
    this.loop ??= Promise.try(() => this.ctx.agents.withoutInitiator(() => this.driveWhileRequested()))
      .catch((error: unknown) => {
        // Drops a request that came during the failed pass. Otherwise the next step would start
        // over at once, and a lasting error could repeat without a pause.
        this.requested = false;
        this.warn("dispatch stopped", error);
      })
      .finally(() => {
        this.loop = undefined;
        // A request can come after the loop's last look at the flag and before `loop` is cleared.
        // It started no loop of its own, so it is served here.
        if (this.requested) this.requestDrive();
      });
  }

  /** What has to be over before it is certain that nothing is due for a session. */
  pendingWork(sessionId: SessionId): Promise<void>[] {
    // A due timer may not have fired yet. Driving now puts its work into `loop`, where the caller
    // can wait for it.
    if (this.timer !== undefined && this.timer.dueAt <= Date.now()) this.requestDrive();
    // A task with a `new` target names no session, so its execution is not counted for any.
    const executions = [...this.courier.executing].filter(([id]) => {
      const task = this.tasks.get(id);
      return task !== undefined && sessionOf(task) === sessionId;
    });
    return [...(this.loop ? [this.loop] : []), ...executions.map(([, end]) => end)];
  }

  /** Nothing for a task that doesn't exist. */
  runNow(id: string, signal?: AbortSignal): Promise<{ admitted: boolean; task: ScheduleTask } | undefined> {
    return this.tasks.serialize(async () => {
      // Tested inside the slot, since the call may have been cancelled while it waited in the
      // queue.
      signal?.throwIfAborted();
      if (this.stopping) throw new Error("Schedule runtime is unavailable");
      const task = this.tasks.get(id);
      if (task === undefined) return undefined;
      const sessionId = sessionOf(task);
      if (sessionId !== undefined && this.destinations.isArchived(sessionId)) {
        throw new RemoteError("schedule/target-archived", `target Session "${sessionId}" is archived.`, { sessionId });
      }
      if (this.isExecutionActive(id) || this.deliveryFloorEnd(task) !== undefined) return { admitted: false, task };
      const row = await this.ctx.agents.withoutInitiator(() => this.courier.deliverNow(task));
      // The delivery changes when the task may go next, so the timer has to be worked out again.
      // The pass queues behind this slot and must not be awaited in it.
      this.requestDrive();
      return { admitted: true, task: row };
    });
  }

  /**
   * The end of the wait in epoch milliseconds, or nothing once it has passed. A task without a
   * delivery has -Infinity as its end, and so no wait.
   */
  deliveryFloorEnd(task: ScheduleTask): number | undefined {
    const end = nextAdmissionAt(task, this.limits.newSessionIntervalMs);
    return end > Date.now() ? end : undefined;
  }

  isExecutionActive(id: string): boolean {
    return this.courier.executing.has(id);
  }

  /** Settles when the slots that were queued are over. */
  stop(): Promise<void> {
    this.stopping = true;
    this.clearTimer();
    return this.tasks.drained();
  }

  private async driveWhileRequested(): Promise<void> {
    while (this.requested && !this.stopping) {
      this.requested = false;
      await this.tasks.serialize(() => this.drive());
    }
  }

  private async drive(): Promise<void> {
    const now = Date.now();
    const due = this.armedTasks().filter((task) => this.obligationOf(task) <= now);
    const failed = new Set<string>();
    // Due tasks for one session go out together. A `new` target has no session id, so the task
    // itself is the key: two tasks for one session and two `new` ones make three groups.
    for (const [first, ...others] of Map.groupBy(due, (task) => sessionOf(task) ?? task).values()) {
      if (this.stopping || first === undefined) return;
      try {
        await this.courier.deliverDue([first, ...others]);
      } catch (error) {
        const ids = [first, ...others].map(({ record }) => record.id);
        // The error stands for the whole group, so all its tasks sit out the next timer. Other
        // groups still get their turn.
        for (const id of ids) failed.add(id);
        this.warn(`${ids.join(", ")} could not be delivered`, error);
      }
    }
    // A task that failed would make the timer fire at once, for ever. It waits for a drive that has another cause.
    const waiting = this.armedTasks().filter(({ record }) => !failed.has(record.id));
    // The rows were read again, because the deliveries have changed them. With no task waiting the
    // result stays Infinity, and no timer is set.
    this.armTimer(waiting.reduce((next, task) => Math.min(next, this.obligationOf(task)), Infinity));
  }

  /**
   * Tasks that are executing or can't be reached set no timer. They are looked at again when a
   * release, a new agent or a change asks for a drive.
   */
  private armedTasks(): ScheduleTask[] {
    return this.tasks
      .rows()
      .filter(({ status, record }) => status === "active" && !this.isExecutionActive(record.id))
      .filter(({ target }) => this.destinations.isReachable(target));
  }

  /**
   * The later of the occurrence and the end of the wait: an occurrence at 12:00:00 with a wait
   * until 12:00:40 is due at 12:00:40.
   */
  private obligationOf(task: ScheduleTask): number {
    return Math.max(Date.parse(task.record.scheduledAt), nextAdmissionAt(task, this.limits.newSessionIntervalMs));
  }

  private armTimer(dueAt: number): void {
    this.clearTimer();
    if (this.stopping || dueAt === Infinity) return;
    // Node fires at once when a delay is too large for it, hence the cap. A pass that comes early
    // finds nothing due and arms the timer for the rest. `unref` keeps the timer from holding the
    // process open.
    const delay = Math.max(0, Math.min(dueAt - Date.now(), MAX_TIMER_DELAY_MS));
    this.timer = { dueAt, handle: setTimeout(() => this.requestDrive(), delay).unref() };
  }

  private clearTimer(): void {
    clearTimeout(this.timer?.handle);
    this.timer = undefined;
  }

  private warn(what: string, error: unknown): void {
    this.ctx.logger.warn("%s", `schedule: ${what}: ${errorChain(error)}`);
  }
}
