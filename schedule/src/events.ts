/*
 * Names the events of schedules and workflows and gives the shape in which they are passed on,
 * with a helper that strips unset facts.
 */
import type { JsonObject, JsonValue, RecordRef } from "@plenvaro/contracts";

export const SCHEDULE_EVENTS = {
  created: "schedule.created",
  updated: "schedule.updated",
  paused: "schedule.paused",
  resumed: "schedule.resumed",
  cancelled: "schedule.cancelled",
  misfired: "schedule.misfired",
  fired: "schedule.fired",
} as const;

export const WORKFLOW_EVENTS = {
  started: "workflow.started",
  waiting: "workflow.waiting",
  paused: "workflow.paused",
  resumed: "workflow.resumed",
  done: "workflow.done",
  failed: "workflow.failed",
  cancelled: "workflow.cancelled",
} as const;

export interface ScheduleEvent {
  workspace_id: string;
  type: string;
  subject: RecordRef;
  payload: JsonObject;
}

export type EventFacts = Record<string, JsonValue | undefined>;

/** Without the members that have no value. */
export function definedOf<Facts extends object>(facts: Facts): { [Name in keyof Facts]: NonNullable<Facts[Name]> } {
  // Only undefined is dropped, so 0, false and empty text stay: `{ a: 0, b: undefined }` becomes
  // `{ a: 0 }`. The facts themselves are not changed.
  return Object.fromEntries(Object.entries(facts).filter(([, value]) => value !== undefined)) as never;
}
