/*
 * Carries out the operations on tasks and turns stored rows into the entries that callers get. The
 * constructor gives one task table to both this class and the runtime, so edits and deliveries
 * wait in the same queue. Creating or editing a task checks the input, writes the row and then
 * goes through `committed`, which asks for a drive and gives notice of the change. Entries combine
 * a row with what the runtime knows about its execution and its next possible delivery.
 */
import type { SessionId } from "@quorvane-ai/kiv-brand";
import {
  createScheduleRecord,
  deliveryHistoryPage,
  type HistoryPage,
  type HistoryRequest,
  invalidRule,
  involvedSessions,
  revisedTask,
  ScheduleId,
  type ScheduleTask,
} from "@quorvane-ai/kiv-schedule-records";
import { randomUUID } from "@quorvane-ai/kiv-util-crypto";
import type { Context } from "@quorvane-ai/trellon";
import { notify, type TaskChange } from "./change-notice.ts";
import type { ScheduleConfig } from "./config.ts";
import { Destinations, sessionOf } from "./destinations.ts";
import { compareEntries, listPage } from "./listing.ts";
import type { CreateRequest, EditRequest, ListPage, ListRequest, Miss, TaskEntry } from "./requests.ts";
import { ScheduleRuntime } from "./schedule-runtime.ts";
import { type ScheduleDomain, TaskTable } from "./task-table.ts";

/** What the service's operations do. Reads touch only the stored rows; every change is one slot of their queue. */
export class Schedule {
  /**
   * Open to `LazySchedule`, which asks it for drives and pending work, and stops it.
   */
  readonly runtime: ScheduleRuntime;
  private readonly ctx: Context;
  private readonly config: ScheduleConfig;
  private readonly tasks: TaskTable;
  private readonly destinations: Destinations;

  constructor(ctx: Context, domain: ScheduleDomain, config: ScheduleConfig) {
    this.ctx = ctx;
    this.config = config;
    this.tasks = new TaskTable(ctx, domain);
    this.destinations = new Destinations(ctx);
    this.runtime = new ScheduleRuntime(ctx, this.tasks, this.destinations, config);
  }

  catalog(): TaskEntry[] {
    // `map` makes a new array, so the sort in place doesn't reorder the array that the table
    // handed out.
    return this.tasks
      .rows()
      .map((task) => this.entry(task))
      .sort(compareEntries);
  }

  /**
   * The whole catalog is sorted before the page is cut, so offsets count in one order across
   * calls.
   */
  list(request: ListRequest): ListPage {
    return listPage(this.catalog(), request);
  }

  view(id: string): TaskEntry | Miss {
    const task = this.tasks.get(id);
    return task ? this.entry(task) : notFound(id);
  }

  history(request: HistoryRequest): HistoryPage | Miss {
    const { id, limit } = request;
    // A missing limit fails this test too. It comes before the lookup, so a bad limit throws even
    // when the id is unknown.
    if (!Number.isSafeInteger(limit) || limit < 1 || limit > 100) {
      throw invalidRule("Delivery history limit must be a safe integer from 1 through 100.");
    }
    const task = this.tasks.get(id);
    return task ? deliveryHistoryPage(task, request, this.config.retention) : notFound(id);
  }

  activeEntriesOf(sessionId: SessionId): TaskEntry[] {
    return this.activeTasksOf(sessionId).map((task) => this.entry(task));
  }

  create(request: CreateRequest, actor: SessionId | undefined, signal?: AbortSignal): Promise<TaskEntry> {
    return this.tasks.serialize(async () => {
      const { title, prompt, timing } = request;
      // One reading of the clock serves the record's timing and both timestamps, so they can't
      // disagree.
      const now = Date.now();
      const record = createScheduleRecord(ScheduleId(`schedule-${randomUUID()}`), title, prompt, timing, now);
      const target = await this.destinations.resolveTarget(request.target, signal);
      const createdAt = new Date(now).toISOString();
      const task: ScheduleTask = {
        record,
        target,
        involvedSessionIds: involvedSessions([], actor, target),
        status: "active",
        createdAt,
        updatedAt: createdAt,
        deliveryHistory: { records: [], earlierRecordsUnavailable: false, earlierRecordsPruned: false },
      };
      // The last point at which a cancelled call leaves nothing behind. Once the row is written,
      // the signal is no longer looked at.
      signal?.throwIfAborted();
      await this.tasks.put(task);
      return this.committed(task, actor, "created");
    });
  }

  edit(request: EditRequest, actor: SessionId | undefined, signal?: AbortSignal): Promise<TaskEntry | Miss> {
    return this.tasks.serialize(async () => {
      signal?.throwIfAborted();
      const current = this.tasks.get(request.id);
      if (current === undefined) return notFound(request.id);
      // Removal is decided first, so other changes in the same request are ignored. The row is
      // kept in `current` for the notice and the answer.
      if (request.remove === true) {
        await this.tasks.removeRows([current]);
        return this.committed(current, actor, "deleted");
      }
      // Only a target named in the request is resolved. Resolving can refuse it, and nothing has
      // been written by then.
      const target = request.target && (await this.destinations.resolveTarget(request.target, signal));
      // Works out the new row without storing it. A throw here or in the check below leaves the
      // table as it was.
      const task = revisedTask(current, request, target, actor, Date.now());
      // Its session may have been archived while the task was not armed.
      if (!target && current.status !== "active" && task.status === "active") {
        // A target from the request was checked when it was resolved, so this covers only a kept
        // target of a task that becomes active again.
        await this.destinations.validateTarget(task.target, signal);
      }
      await this.tasks.put(task);
      return this.committed(task, actor, "updated");
    });
  }

  /**
   * `runNow` takes the slot, so none is taken here. A running execution and a wait that isn't over
   * give the same code.
   */
  async run(id: string, signal?: AbortSignal): Promise<TaskEntry | Miss> {
    const outcome = await this.runtime.runNow(id, signal);
    if (outcome === undefined) return notFound(id);
    return outcome.admitted ? this.entry(outcome.task) : { id, code: "schedule_execution_pending" };
  }

  /**
   * The rows are picked inside the slot, so a change queued earlier is taken into account. Ended
   * tasks are never armed, so their removal needs no drive.
   */
  deleteInactive(): Promise<{ deleted: number }> {
    return this.tasks.serialize(async () => ({
      deleted: await this.tasks.removeRows(this.tasks.rows().filter(({ status }) => status === "ended")),
    }));
  }

  /** One slot finds and removes them, so a task whose creation is still under way doesn't survive. */
  stopSessionTasks(sessionId: SessionId): Promise<void> {
    return this.tasks.serialize(async () => {
      const stopped = this.activeTasksOf(sessionId);
      await this.tasks.removeRows(stopped);
      // All the rows are gone before the first notice is sent. The notices follow one at a time,
      // with the stopped session as the actor.
      for (const task of stopped) await this.committed(task, sessionId, "deleted");
    });
  }

  /**
   * Paused tasks don't match, nor do tasks with a `new` target, which have no session of their
   * own.
   */
  private activeTasksOf(sessionId: SessionId): ScheduleTask[] {
    return this.tasks.rows().filter((task) => task.status === "active" && sessionOf(task) === sessionId);
  }

  /**
   * Call it only after the row is written or removed, because the drive works from the table. The
   * drive isn't awaited, since its pass queues behind the calling slot; the notice is, so the slot
   * lasts until that is over.
   */
  private async committed(task: ScheduleTask, actor: SessionId | undefined, change: TaskChange): Promise<TaskEntry> {
    this.runtime.requestDrive();
    await notify(this.ctx, task, actor, change);
    return this.entry(task);
  }

  /**
   * Fields are picked by name, which keeps the delivery history and a pending delivery out of the
   * answer. Whether the task is executing and how long it must wait are worked out at each call,
   * not stored.
   */
  private entry(task: ScheduleTask): TaskEntry {
    const { record, target, involvedSessionIds, status, createdAt, updatedAt, lastDelivery } = task;
    // For a session target last scheduled and delivered at 12:00:00, with the next occurrence at
    // 12:00:30, this is 12:01:00. From that moment on the entry has no such field.
    const floorEnd = this.runtime.deliveryFloorEnd(task);
    return {
      ...record,
      target,
      involvedSessionIds: [...involvedSessionIds],
      status,
      ...(createdAt && { createdAt }),
      ...(updatedAt && { updatedAt }),
      ...(this.runtime.isExecutionActive(record.id) && { executionActive: true as const }),
      ...(floorEnd !== undefined && { deliveryFloorEndsAt: new Date(floorEnd).toISOString() }),
      ...(lastDelivery && { lastDelivery }),
    };
  }
}

/**
 * An unknown id is an ordinary answer, which callers recognise by its `code`.
 */
function notFound(id: string): Miss {
  return { id, code: "schedule_not_found" };
}
