/*
 * Declares the schedule feature and ties the scheduler's life to the server's. The scheduler's
 * code is loaded lazily: start only fills slots of other features with functions that open it when
 * called. One Scheduling object is shared by the brands, while install makes a module for each
 * brand on top of it. After the server listens, a short timer begins the work; a catch-up can
 * begin it too, and stopping cancels the timer and stops what was opened.
 */
import type { Route } from "@plenvaro/api";
import type { EventEnvelope } from "@plenvaro/contracts";
import { SCHEDULE_FILE, SCHEDULE_MIGRATIONS } from "@plenvaro/schedule/migrations";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import type { Server } from "../assembly/server.ts";
import { organizations } from "../organizations/feature.ts";
import { people } from "../organizations/people/feature.ts";
import { work } from "../work/feature.ts";
import type { ScheduleModule } from "./schedule-module.ts";
import type { Scheduling } from "./slots.ts";
import type { Timekeeper } from "./timekeeper.ts";

export const BACKGROUND_FILE = "background.json";

/** The first requests don't have to wait for its code to load. */
const BEGIN_AFTER_MS = 1_000;

/**
 * The one clock for timed work: the `jobs` and `handlers` of all features, the tasks that people set up, and workflows.
 * `server.shared(schedule).open()` gives the scheduler of all brands; `brand.use(schedule)` adds a person's rights.
 */
export const schedule: Feature<ScheduleModule, Scheduling> = defineFeature<ScheduleModule, Scheduling>({
  name: "schedule",
  files: {
    [SCHEDULE_FILE]: { of: "shared", migrations: SCHEDULE_MIGRATIONS },
    [BACKGROUND_FILE]: { of: "brand" },
  },
  // These functions may run much later than start. None of them may be called while features are
  // still starting, since each leads to open.
  start(server): Scheduling {
    const scheduling = startScheduling(server);
    server.shared(organizations).brandReaders.background = async (id) => (await scheduling.open()).backgroundOf(id);
    server.shared(people).handOverScheduledTasks = async (succession) =>
      (await server.brands.forWorkspace(succession.workspace_id).use(schedule)).handOver(succession);
    server.shared(work).calendarFeeds.push({
      layers: ["scheduled_task"],
      read: async (brand, actor) => ({ tasks: (await brand.use(schedule)).upcomingOf(actor) }),
    });
    return scheduling;
  },
  async install(brand): Promise<ScheduleModule> {
    const { createScheduleModule } = await import("./schedule-module.ts");
    return createScheduleModule(brand, brand.server.shared(schedule));
  },
  async afterImport(brand): Promise<void> {
    const { skipImportedFires } = await import("./tasks/imported-tasks.ts");
    skipImportedFires(brand, (await brand.server.shared(schedule).open()).scheduler);
  },
  paths: ["/v1/schedules", "/v1/workflows", "/v1/background"],
  // The catalog slot is read per request and may be empty, in which case catalog is undefined.
  async routes(moduleOf, server): Promise<Route[]> {
    const { scheduleRoutes } = await import("@plenvaro/api/routes/schedule");
    return scheduleRoutes(async (actor) => ({
      ...(await moduleOf(actor)),
      catalog: await server.shared(schedule).catalog?.(server.brands.forWorkspace(actor.workspace_id)),
    }));
  },
  listeners: {
    "approval.decided": followCard,
    "approval.withdrawn": followCard,
    "approval.expired": followCard,
    "approval.reopened": followCard,
  },
});

/**
 * An event without a subject names no card, so there is nothing to follow.
 */
function followCard(module: ScheduleModule, { subject }: EventEnvelope): void {
  if (subject) module.followCard(subject.id);
}

function startScheduling(server: Server): Scheduling {
  // Taken at the server's start and not at the first open, so a late load still gets the true
  // starting time.
  const startedAt = server.clock.now();
  let opening: Promise<Timekeeper> | undefined;
  let timer: NodeJS.Timeout | undefined;
  let isStopped = false;
  const scheduling: Scheduling = {
    holds: [],
    startPasses: [],
    // The promise itself is kept, not its result, so calls that overlap share one load and one
    // timekeeper.
    open: () =>
      (opening ??= import("./timekeeper.ts").then((code) => code.openTimekeeper(server, scheduling, startedAt))),
  };
  // Both the timer and a catch-up come through here, so begin can be called more than once on the
  // same timekeeper. After a stop it gives undefined and opens nothing.
  const running = async (): Promise<Timekeeper | undefined> => {
    if (isStopped) return undefined;
    const timekeeper = await scheduling.open();
    await timekeeper.begin();
    return timekeeper;
  };

  server.onListening(() => {
    const report = (error: unknown): void => server.report("starting the scheduler", error);
    // The timer is unref'd, so it doesn't keep the process alive by itself. The catch is needed
    // because nobody awaits this promise.
    timer = setTimeout(() => void running().catch(report), BEGIN_AFTER_MS).unref();
  });
  server.onCatchUp(async () => (await running())?.catchUp());
  server.onStop(async () => {
    // The flag is set first, so a catch-up that arrives during the stop doesn't open the
    // scheduler.
    isStopped = true;
    clearTimeout(timer);
    // Waits for a load that is under way. If open was never called, there is nothing to stop and
    // nothing is loaded for it.
    await (await opening)?.stop();
  });
  return scheduling;
}
