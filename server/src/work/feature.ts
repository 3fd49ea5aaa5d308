/*
 * Declares the work feature to the server: its files for each brand, the paths it answers, its
 * daily jobs and the events it listens to. `install` builds one brand's module from its store and
 * the slots shared across the server, and the routes, jobs and listeners then act through that
 * module. Requests about matters bring handoffs up to date first, while events about runs end the
 * delegations that hung on them.
 */
import type { Route } from "@plenvaro/api";
import type { Actor, EventEnvelope } from "@plenvaro/contracts";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { WORK_FILE, WORK_MIGRATIONS } from "@plenvaro/work/migrations";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { INBOX_SHOW_FILE, WORK_HOURS_FILE, WORK_SETTINGS_FILE } from "./files.ts";
import type { WorkSlots } from "./slots.ts";
import type { WorkModule } from "./work-module.ts";

/** Matters and their timelines, in which every run of an agent begins; todos, handoffs, goals, plans and reviews. */
export const work: Feature<WorkModule, WorkSlots> = defineFeature<WorkModule, WorkSlots>({
  name: "work",
  files: {
    [WORK_FILE]: { of: "brand", migrations: WORK_MIGRATIONS },
    [WORK_SETTINGS_FILE]: { of: "brand" },
    [WORK_HOURS_FILE]: { of: "brand" },
    [INBOX_SHOW_FILE]: { of: "brand" },
  },
  // The first state of the shared slots. `onSeen` isn't set here, which is why the archive calls
  // it only if it is there.
  start: () => ({ calendarFeeds: [] }),
  async install(brand): Promise<WorkModule> {
    const { createWorkModule } = await import("./work-module.ts");
    // Modules of different brands get their own store but the same slots, so whatever is put into
    // the slots reaches beyond one brand.
    return createWorkModule(brand, brand.openStore(WORK_FILE), brand.server.shared(work));
  },
  paths: [
    "get /v1/matters",
    "post /v1/matters",
    "get /v1/matters/:id",
    "/v1/matters/:id/timeline",
    "/v1/matters/:id/messages",
    "/v1/matters/:id/close",
    "/v1/matters/:id/reopen",
    "/v1/matters/:id/title",
    "/v1/matters/:id/pins",
    "/v1/matters/:id/model",
    "/v1/todos",
    "/v1/goals",
    "/v1/plans",
    "/v1/reviews",
    "/v1/calendar",
    "/v1/handoffs",
    "/v1/work/home",
    "/v1/work/hours",
    "/v1/work/colleagues",
    "/v1/work/usage",
    "/v1/work/export",
    "/v1/work/settings",
    "/v1/inbox/show",
  ],
  async routes(moduleOf): Promise<Route[]> {
    const { matterRoutes } = await import("@plenvaro/api/routes/matters");
    const { matterChangeRoutes } = await import("@plenvaro/api/routes/work/matter-changes");
    const { todoRoutes } = await import("@plenvaro/api/routes/work/todos");
    const { planningRoutes } = await import("@plenvaro/api/routes/work/planning");
    const { calendarRoutes } = await import("@plenvaro/api/routes/work/calendar");
    const { handoffRoutes } = await import("@plenvaro/api/routes/work/handoffs");
    const { workPreferenceRoutes } = await import("@plenvaro/api/routes/work/preferences");
    // Who sees a matter, and whether it takes new work, hangs on its handoff: that is brought up to date first.
    const swept = async (actor: Actor): Promise<WorkModule> => {
      const module = await moduleOf(actor);
      // Sweeps take turns with the other handoff steps, so a request may wait here for one already
      // under way. The module is handed out only after that.
      await module.handoffs.sweep();
      return module;
    };
    return [
      ...matterRoutes(async (actor) => (await swept(actor)).matters),
      ...matterChangeRoutes(async (actor) => (await swept(actor)).matterChanges),
      ...todoRoutes(async (actor) => (await moduleOf(actor)).todos),
      ...planningRoutes(async (actor) => (await moduleOf(actor)).planning),
      ...calendarRoutes(async (actor) => (await moduleOf(actor)).planning),
      ...handoffRoutes(async (actor) => (await moduleOf(actor)).handoffs),
      ...workPreferenceRoutes(moduleOf),
    ];
  },
  jobs: {
    "idle-todos": { title: "看看搁着没动的待办", everyMs: DAY_MS, run: (module) => module.work.sweepIdleTodos() },
    "overdue-handoffs": { title: "退回过期没人接的交接", everyMs: DAY_MS, run: ({ handoffs }) => handoffs.sweep() },
  },
  listeners: {
    "approval.decided": ({ handoffs }, event) => handoffs.onDecided(event),
    "approval.withdrawn": ({ handoffs }, event) => handoffs.onDecided(event),
    "run.completed": endingDelegations("done"),
    "run.failed": endingDelegations("failed"),
    "run.cancelled": endingDelegations("cancelled"),
  },
});

/** The log hears of every end: of one that a kill brought about, at the next start. */
function endingDelegations(outcome: "done" | "failed" | "cancelled") {
  // Makes one listener for each way a run can end. The event's `work_item_id` is the matter's id
  // here.
  return (module: WorkModule, { correlation: { work_item_id: matter_id, run_id } }: EventEnvelope): void => {
    // Both ids are needed to find the delegations, so an event that lacks either one is passed
    // over.
    if (matter_id !== undefined && run_id !== undefined) module.work.endDelegations({ matter_id, run_id }, outcome);
  };
}
