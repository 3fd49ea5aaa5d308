import type { JsonObject } from "@plenvaro/contracts";
import type { Store } from "@plenvaro/core";
import { titleOf, UNFINISHED_TASK, type ScheduledTask, type Scheduler } from "@plenvaro/schedule/scheduling";
import type { ScheduleRecord } from "@quorvane-ai/kiv-schedule-records";
import type { Brand } from "../assembly/brand.ts";
import type { WorkModule } from "../work/work-module.ts";
import type { FireCounter, FireLog } from "./fires/fire-records.ts";
import { AUTOMATION_HANDLER } from "./settings.ts";
import { readRecord } from "./timing/records.ts";

/** What the automations of one brand work with. */
export interface AutomationHost extends Pick<WorkModule, "work" | "requireVisible" | "actingUnder" | "viewerOf"> {
  brand: Brand;
  scheduler: Scheduler;
  /** Holds the counter, the fire log and what the patrol has seen. */
  file: Store;
  fireCounter: FireCounter;
  fireLog: FireLog;
}

/** Where its runs go: to the matter that it was made in, to one new matter, or to a new one each time. */
export const TARGETS = ["this_session", "new_once", "new"] as const;
export type Target = (typeof TARGETS)[number];

export function liveAutomations({ brand, scheduler }: AutomationHost, assignment_id?: string): ScheduledTask[] {
  return scheduler.list({ workspace_id: brand.id, handler: AUTOMATION_HANDLER, assignment_id, state: UNFINISHED_TASK });
}

export function recordOf({ params }: ScheduledTask): ScheduleRecord {
  return readRecord(params?.official);
}

export function targetOf({ params }: ScheduledTask): Target {
  return TARGETS.find((target) => target === params?.target_kind) ?? "this_session";
}

export function deliveryMatterOf({ params, origin }: ScheduledTask): string | undefined {
  return typeof params?.target_matter_id === "string" ? params.target_matter_id : origin?.conversation_id;
}

/** Over the params as they are stored now. Undefined removes one. */
export function changeParams(scheduler: Scheduler, id: string, changes: Partial<JsonObject>): ScheduledTask {
  const params = Object.entries({ ...scheduler.get(id)?.params, ...changes }).filter(
    ([, value]) => value !== undefined,
  );
  return scheduler.update(id, { params: Object.fromEntries(params) as JsonObject });
}

export function logOperation(
  { brand }: AutomationHost,
  payload: JsonObject,
  agent?: { id: string; run_id: string },
): void {
  const actor = agent ? { kind: "agent" as const, ...agent } : { kind: "system" as const, id: "automation" };
  brand.events.append({
    type: "automation.requested",
    actor,
    payload: { ...payload, ...(agent && { run_id: agent.run_id }) },
  });
}

/** A line about the task in the matter that it was made in. Nothing depends on it. */
export function tellOrigin({ brand, work }: AutomationHost, task: ScheduledTask, news: string): void {
  if (!task.origin) return;
  const text = `定时「${titleOf(task)}」${news}`;
  try {
    work.appendEvent(task.origin.conversation_id, {
      kind: "status",
      text,
      actor: { kind: "agent", id: task.assignment_id },
    });
  } catch (error) {
    brand.server.report(`writing a line about ${task.id}`, error);
  }
}
