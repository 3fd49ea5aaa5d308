/*
 * Connects automations to the rest of the server. At server start it hands the shared scheduler
 * its timing rules, a way to retime a task and a pass over existing tasks. After that, work
 * reaches a brand's module through tool calls, due tasks, the daily patrol job and events about
 * approvals and resumed schedules.
 */
import { defineFeature, type Feature, type Listener } from "../assembly/feature.ts";
import { schedule } from "../schedule/feature.ts";
import type { Automations } from "./automations.ts";
import { AUTOMATION_FILE, AUTOMATION_MIGRATIONS } from "./migrations.ts";
import { AUTOMATION_HANDLER } from "./settings.ts";
import { SCHEDULE_TOOL_OFFERS } from "./tools/offers.ts";

/**
 * An event without a subject is ignored.
 */
const followCard: Listener<Automations> = (module, { subject }) => subject && module.followCard(subject.id);

/** Prompts that a position runs on a schedule, the tools with which agents set them up, and the health patrol. */
export const automation: Feature<Automations> = defineFeature<Automations>({
  name: "automation",
  files: { [AUTOMATION_FILE]: { of: "brand", migrations: AUTOMATION_MIGRATIONS } },
  start(server) {
    const scheduling = server.shared(schedule);
    // The rules are imported when they are asked for, which keeps the timing code out of server
    // start.
    scheduling.rules = async () => (await import("./timing/occurrences.ts")).SCHEDULE_RULES;
    scheduling.retime = async (brand, task, rule) => (await brand.use(automation)).retime(task, rule);
    scheduling.startPasses.push(async (scheduler) => {
      for (const workspace_id of server.brands.ids()) {
        // A workspace with no automation tasks is skipped before its module is opened.
        if (scheduler.list({ workspace_id, handler: AUTOMATION_HANDLER }).length === 0) continue;
        const passing = server.brands
          .forWorkspace(workspace_id)
          .use(automation)
          .then((module) => module.passAtStart());
        // Catching inside the loop means that one workspace's failure is reported and the next one
        // still gets its pass.
        await passing.catch((error: unknown) =>
          server.report(`going through the automations of ${workspace_id}`, error),
        );
      }
    });
    return undefined;
  },
  install: async (brand) => (await import("./automations.ts")).createAutomation(brand),
  offers: SCHEDULE_TOOL_OFFERS,
  tools: {
    schedule_create: (module, call) => module.callTool("schedule_create", call),
    schedule_list: (module, call) => module.callTool("schedule_list", call),
    schedule_view: (module, call) => module.callTool("schedule_view", call),
    schedule_edit: (module, call) => module.callTool("schedule_edit", call),
  },
  handlers: { [AUTOMATION_HANDLER]: { run: (module, fire) => module.fire(fire) } },
  jobs: { patrol: { title: "巡检", cron: "30 9 * * *", run: (module, signal) => module.patrol(signal) } },
  listeners: {
    "approval.decided": followCard,
    "approval.withdrawn": followCard,
    "approval.expired": followCard,
    "approval.reopened": followCard,
    "schedule.resumed": (module, { subject }) => subject && module.followResume(subject.id),
  },
});
