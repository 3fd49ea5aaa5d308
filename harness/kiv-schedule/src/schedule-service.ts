/*
 * Offers the schedule's operations to remote callers and connects them to the harness's events.
 * One `LazySchedule` stands behind the operations: those that read rows go through `loadLatest`,
 * and those that change or deliver tasks go through `load`. `deliveryLimits` needs neither, as it
 * answers from the configuration. Construction and each new agent wake the schedule, while
 * workspace events list or remove the tasks of a session.
 */
import type {} from "@quorvane-ai/kiv-agent";
import type { SessionId } from "@quorvane-ai/kiv-brand";
import { markRemote, Remote, RendixRemoteService } from "@quorvane-ai/kiv-rendix-protocol";
import type { HistoryPage, HistoryRequest } from "@quorvane-ai/kiv-schedule-records";
import type { Context } from "@quorvane-ai/trellon";
import { Config, type ScheduleConfig } from "./config.ts";
import { LazySchedule } from "./lazy-schedule.ts";
import type { CreateRequest, EditRequest, ListPage, ListRequest, Miss, TaskEntry } from "./requests.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    schedule: ScheduleService;
  }
  interface Events {
    /** The tasks have changed, or may have. Clients read the catalog again. */
    "schedule/changed"(): void;
  }
}

/** The harness's scheduled prompts. `actor` is the session on whose behalf a change is made. */
export class ScheduleService extends RendixRemoteService {
  /**
   * `sessionController`, `workspaceRegistry` and `sessionTitle` are not named here, because
   * `Destinations` looks them up when needed and has an answer for their absence.
   */
  static readonly inject = ["agents", "sessionPersistence", "sessions", "storageDomain"];
  static readonly Config = Config;

  static {
    // A new operation has to be entered here to be marked as remote. `stopSessionTasks` is left
    // out and serves the stop event below.
    markRemote(ScheduleService, {
      catalog: Remote(),
      create: Remote(),
      deleteInactive: Remote(),
      deliveryLimits: Remote(),
      edit: Remote(),
      history: Remote(),
      list: Remote(),
      run: Remote(),
      view: Remote(),
    });
  }

  private readonly config: ScheduleConfig;
  private readonly schedule: LazySchedule;

  constructor(ctx: Context, config: ScheduleConfig) {
    super(ctx, "schedule");
    this.config = config;
    const schedule = new LazySchedule(ctx, config);
    this.schedule = schedule;
    // The effect itself does nothing but return its clean-up, which stops the runtime and closes
    // the storage domain.
    ctx.effect(() => () => schedule.stop(), "schedule lifetime");
    // What is due for a session waits until that session is live.
    ctx.on("agent/created", () => schedule.wake());
    // An agent's id is also the id of its session. Deliveries that are overdue or still running
    // for it are handed over one by one to be waited for.
    ctx.on("agent/pending-work", ({ agent, waitUntil }) => schedule.pendingWork(agent.id).forEach(waitUntil));
    ctx.on("workspace/session-activity", async ({ sessionId }, next) => {
      const items = (await schedule.loadLatest()).activeEntriesOf(sessionId).map(({ id, title }) => ({ id, title }));
      // The other handlers are asked in either case, so their answers survive when this session
      // has no active tasks.
      const others = await next();
      return items.length > 0 ? [{ kind: "schedule", items }, ...others] : others;
    });
    ctx.on("workspace/session-stop", ({ sessionId }) => this.stopSessionTasks(sessionId));
    // Tasks may have fallen due before this start. An empty table ends the matter without loading
    // the delivery code.
    schedule.wake();
  }

  async catalog(): Promise<readonly TaskEntry[]> {
    return (await this.schedule.loadLatest()).catalog();
  }

  async create(request: CreateRequest, actor?: SessionId, signal?: AbortSignal): Promise<TaskEntry> {
    return (await this.schedule.load()).create(request, actor, signal);
  }

  /** Removes the tasks that have ended. Paused ones stay. */
  async deleteInactive(): Promise<{ deleted: number }> {
    return (await this.schedule.load()).deleteInactive();
  }

  deliveryLimits(): { newSessionIntervalSeconds: number } {
    // The setting is in milliseconds: 300000 is reported as 300.
    return { newSessionIntervalSeconds: this.config.newSessionIntervalMs / 1000 };
  }

  async edit(request: EditRequest, actor?: SessionId, signal?: AbortSignal): Promise<TaskEntry | Miss> {
    return (await this.schedule.load()).edit(request, actor, signal);
  }

  async history(request: HistoryRequest): Promise<HistoryPage | Miss> {
    return (await this.schedule.loadLatest()).history(request);
  }

  async list(request: ListRequest = {}): Promise<ListPage> {
    return (await this.schedule.loadLatest()).list(request);
  }

  /** Delivers a task now, without using up or moving its next occurrence. */
  async run({ id }: { readonly id: string }, signal?: AbortSignal): Promise<TaskEntry | Miss> {
    return (await this.schedule.load()).run(id, signal);
  }

  /**
   * An id that isn't in the table gives a `Miss`, not an error.
   */
  async view({ id }: { readonly id: string }): Promise<TaskEntry | Miss> {
    return (await this.schedule.loadLatest()).view(id);
  }

  /** Removes the active tasks that deliver to a session. */
  async stopSessionTasks(sessionId: SessionId): Promise<void> {
    await (await this.schedule.load()).stopSessionTasks(sessionId);
  }
}
