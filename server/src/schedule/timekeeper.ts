import type { JsonObject } from "@plenvaro/contracts";
import { SCHEDULE_FILE } from "@plenvaro/schedule/migrations";
import {
  createScheduler,
  createWorkflowEngine,
  PACKAGED_WORKFLOWS,
  SCHEDULE_EVENTS,
  ScheduleStore,
  SYSTEM_ASSIGNMENT,
  WORKFLOW_EVENTS,
  type ScheduledTask,
  type ScheduleEvent,
  type Scheduler,
  type WorkflowEngine,
} from "@plenvaro/schedule/scheduling";
import { brandEvents } from "../assembly/brands/brand-events.ts";
import type { Server } from "../assembly/server.ts";
import { backgroundSummary, isBackgroundStopped } from "./background-stop.ts";
import { EventFeed } from "./event-feed.ts";
import type { Scheduling } from "./slots.ts";
import { registerHandlers, remindOwner } from "./tasks/handlers.ts";
import { jobKeeper } from "./tasks/jobs.ts";
import { roleGateKeeper } from "./tasks/role-gates.ts";
import { parkPendingApprovals, settleDecidedCards } from "./tasks/task-approval.ts";
import { workflowPeople } from "./workflows/workflow-people.ts";

/** The scheduler and the workflow engine of all brands, joined to the server. */
export interface Timekeeper {
  scheduler: Scheduler;
  workflows: WorkflowEngine;
  /** Gives the brands that are new their jobs. Every beat does that too. */
  meetBrands(): void;
  backgroundOf(workspace_id: string): JsonObject;
  /** The start-up passes, and then the beat. A second call only waits for the first. */
  begin(): Promise<void>;
  catchUp(): Promise<void>;
  stop(): Promise<unknown>;
}

/** That the server sets up its own jobs, or is late with them, is no news for a brand's log. */
const BOOKKEEPING: ReadonlySet<string> = new Set([SCHEDULE_EVENTS.created, SCHEDULE_EVENTS.misfired]);

export async function openTimekeeper(server: Server, slots: Scheduling, startedAt: string): Promise<Timekeeper> {
  const { clock } = server;
  const store = new ScheduleStore(server.openStore(SCHEDULE_FILE));
  const isSystemTask = ({ assignment_id }: ScheduledTask): boolean => assignment_id === SYSTEM_ASSIGNMENT;
  const hold = (id: string): boolean => slots.holds.some((holds) => holds(id)) || isBackgroundStopped(server, id);
  const log = ({ workspace_id, ...event }: ScheduleEvent): void =>
    void brandEvents(server, workspace_id).append({ ...event, actor: { kind: "system", id: "schedule" } });

  const workflows = createWorkflowEngine({
    store,
    clock,
    hold,
    definitions: PACKAGED_WORKFLOWS,
    people: workflowPeople(server),
    emit(event) {
      if (event.type === WORKFLOW_EVENTS.started) feed.follow(event.workspace_id);
      log(event);
    },
  });
  let ticking: Promise<unknown> | undefined;
  const scheduler = createScheduler({
    store,
    clock,
    rules: await slots.rules?.(),
    hold: ({ workspace_id }) => hold(workspace_id),
    remind: (fire) => remindOwner(server, fire),
    deferFired: isSystemTask,
    report: (error) => server.report("the scheduler", error),
    emit(event, task) {
      if (!isSystemTask(task) || !BOOKKEEPING.has(event.type)) log(event);
      if (task.trigger.kind === "after_event") feed.follow(task.workspace_id);
    },
    onBeat(now) {
      meetBrands();
      keepRoleGates();
      return (ticking ??= workflows.tick(now).finally(() => (ticking = undefined)));
    },
  });
  const feed: EventFeed = new EventFeed(server, scheduler, workflows);
  const meetBrands = jobKeeper(server, scheduler, startedAt);
  const keepRoleGates = roleGateKeeper(server, scheduler);
  registerHandlers(server, scheduler);

  async function begin(): Promise<void> {
    const ownPasses = [parkPendingApprovals, () => settleDecidedCards(server, scheduler)];
    // An instance that was left between two steps has to reach its wait before it hears the events that came since.
    for (const pass of [...ownPasses, ...slots.startPasses, () => workflows.tick(clock.now())]) {
      await Promise.try(pass, scheduler).catch((error: unknown) => server.report("a pass of the scheduler", error));
    }
    feed.start();
    scheduler.start();
  }

  let beginning: Promise<void> | undefined;
  return {
    scheduler,
    workflows,
    meetBrands,
    backgroundOf(workspace_id) {
      meetBrands();
      return backgroundSummary(server, scheduler, workspace_id);
    },
    begin: () => (beginning ??= begin()),
    async catchUp() {
      await scheduler.catchUp();
      await feed.idle();
    },
    stop: () => Promise.all([scheduler.stop(), feed.stop(), beginning]),
  };
}
