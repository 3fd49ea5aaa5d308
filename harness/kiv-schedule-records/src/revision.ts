/*
 * Applies an edit to a stored task. The record is revised first; comparing it with the old one
 * then decides the status and whether a pending delivery survives. The result is decoded like a
 * stored task, so an edit can't produce a task that would later be refused.
 */
import { isDeepStrictEqual } from "node:util";
import type { SessionId } from "@quorvane-ai/kiv-brand";
import { updateRRuleScheduleRecord } from "./builders.ts";
import { ScheduleInputError } from "./errors.ts";
import type { ScheduleRecord } from "./record.ts";
import { decodeScheduleTask } from "./task-schema.ts";
import { involvedSessions, nextUpdatedAt, type ScheduleTarget, type ScheduleTask } from "./task.ts";
import { schedulePrompt, scheduleTitle } from "./texts.ts";
import { createScheduleRecord, normalizedTiming, type TimingInput, timingOf } from "./timing.ts";

export interface SchedulePatch {
  readonly title?: string;
  readonly prompt?: string;
  readonly timing?: TimingInput;
  /** False pauses; true resumes, from the first occurrence after now. */
  readonly active?: boolean;
}

export function updateScheduleRecord(
  current: ScheduleRecord,
  patch: SchedulePatch,
  now: number,
  resume: boolean,
): ScheduleRecord {
  const title = scheduleTitle(patch.title ?? current.title);
  const prompt = schedulePrompt(patch.prompt ?? current.prompt);
  const { timing } = patch;
  // Compared by meaning, so repeating the same rule in another spelling keeps `scheduledAt`. An
  // hourly task doesn't restart its hour because its unchanged timing was sent along.
  if (timing !== undefined && !isDeepStrictEqual(normalizedTiming(timing), normalizedTiming(timingOf(current)))) {
    return createScheduleRecord(current.id, title, prompt, timing, now);
  }
  if (resume) return resumed({ ...current, title, prompt }, now);
  // An edit without effect returns the same object.
  return title === current.title && prompt === current.prompt ? current : Object.freeze({ ...current, title, prompt });
}

export function revisedTask(
  current: ScheduleTask,
  patch: SchedulePatch,
  destination: ScheduleTarget | undefined,
  actor: SessionId | undefined,
  now: number,
): ScheduleTask {
  // Taken out here so that it comes back only if both the rule and the target are unchanged.
  const { pendingDelivery, ...kept } = current;
  const target = destination ?? current.target;
  const record = updateScheduleRecord(current.record, patch, now, patch.active === true);
  // Title and prompt are levelled first. What remains includes `scheduledAt`, so a resume that
  // moves the next occurrence counts as a change too.
  const isSameRule = isDeepStrictEqual({ ...current.record, title: record.title, prompt: record.prompt }, record);
  return decodeScheduleTask({
    ...kept,
    record,
    target,
    involvedSessionIds: involvedSessions(current.involvedSessionIds, actor, target),
    status: statusAfter(current.status, patch.active, isSameRule),
    updatedAt: nextUpdatedAt(current, now),
    ...(pendingDelivery && isSameRule && isDeepStrictEqual(target, current.target) && { pendingDelivery }),
  });
}

/**
 * Builds the record again from `now`: an hourly task resumed at 12:10 is next due at 13:10. A
 * one-time task whose instant has passed can't be resumed.
 */
function resumed(record: ScheduleRecord, now: number): ScheduleRecord {
  try {
    return record.kind === "rrule"
      ? updateRRuleScheduleRecord(record, {}, now, true)
      : createScheduleRecord(record.id, record.title, record.prompt, timingOf(record), now);
  } catch (cause) {
    // Only this refusal gets a message about resuming; others pass through as they are.
    if (!(cause instanceof ScheduleInputError) || cause.code !== "not_future") throw cause;
    const message = "This task has no future occurrence. Set a future schedule before resuming it.";
    throw new ScheduleInputError("not_future", message, { cause });
  }
}

/**
 * An explicit `active` wins. Otherwise a new rule revives an ended task, while a paused one stays
 * paused.
 */
function statusAfter(status: ScheduleTask["status"], active: boolean | undefined, isSameRule: boolean) {
  if (active !== undefined) return active ? "active" : "paused";
  return status === "ended" && !isSameRule ? "active" : status;
}
