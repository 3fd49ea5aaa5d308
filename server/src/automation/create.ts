/*
 * Makes a new automation. The input becomes a record first, and the record's prompt together with
 * the creator decides whether a person must approve. A task that needs approval is stored paused
 * and marked before its card is raised, because the card refers to the task and its id is then
 * written into it.
 */
import type { Actor, JsonObject } from "@plenvaro/contracts";
import { makeIdFactory } from "@plenvaro/schedule";
import { decideScheduleApproval, type ScheduledTask } from "@plenvaro/schedule/scheduling";
import type { ScheduleRecord } from "@quorvane-ai/kiv-schedule-records";
import { zoneOf } from "../assembly/brand-zone.ts";
import { isAwaitingApproval, POSITION_TASK_PREFIX } from "../schedule/index.ts";
import { askApproval, cancelAutomation } from "./approval.ts";
import { liveAutomations, recordOf, type AutomationHost, type Target } from "./automation-task.ts";
import { AUTOMATION_HANDLER } from "./settings.ts";
import { officialRecord, storedRecord, triggerOf } from "./timing/records.ts";
import { effectOf } from "./words.ts";

export interface NewAutomation {
  actor: Required<Actor>;
  matter_id: string;
  title: string;
  prompt: string;
  selector: JsonObject;
  target: Target;
  /** "user" when the actor's person asked for it. */
  created_by: ScheduledTask["created_by"];
  /**
   * Ends up in the card's evidence, where `madeByUser` looks for the run that raised the card.
   */
  run_id?: string;
}

export async function createAutomationTask(host: AutomationHost, input: NewAutomation): Promise<ScheduledTask> {
  const { brand, scheduler } = host;
  const { actor, created_by } = input;
  const now = brand.clock.now();
  const id = makeIdFactory(Math.random, () => now)(POSITION_TASK_PREFIX);
  // Comes before `supersede`, so input that is refused here leaves the earlier waiting tasks
  // alone.
  const record = officialRecord({ ...input, id, companyZone: zoneOf(brand), nowMs: Date.parse(now) });
  const { needs_approval } = decideScheduleApproval({ created_by, effect: effectOf(record.prompt) });
  await supersede(host, actor.assignment_id, record);
  const task = scheduler.schedule({
    id,
    workspace_id: brand.id,
    owner: actor.person_id,
    role_id: actor.role_id,
    assignment_id: actor.assignment_id,
    title: record.title,
    handler: AUTOMATION_HANDLER,
    trigger: triggerOf(record),
    created_by,
    origin: { conversation_id: input.matter_id },
    state: needs_approval ? "paused" : "active",
    params: {
      official: storedRecord(record),
      target_kind: input.target,
      ...(needs_approval && { awaiting_approval: true }),
    },
  });
  if (!needs_approval) return task;
  // When the card is blocked, `askApproval` has cancelled the task itself; this also covers a
  // failure before that, such as one in `propose`.
  return askApproval(host, task, input.run_id).catch((error: unknown) => {
    // The caller is told that it failed, so nothing of it may stay.
    scheduler.cancel(id);
    throw error;
  });
}

/** A second try at one that still waits takes its place. */
async function supersede(
  host: AutomationHost,
  assignment_id: string,
  { title, prompt }: ScheduleRecord,
): Promise<void> {
  for (const task of liveAutomations(host, assignment_id).filter(isAwaitingApproval)) {
    const waiting = recordOf(task);
    // Either match is enough: a waiting "周报" gives way to a new "周报" with another prompt. Tasks
    // that no longer wait are kept, even with the same title.
    if (waiting.title === title || waiting.prompt === prompt) await cancelAutomation(host, task);
  }
}
