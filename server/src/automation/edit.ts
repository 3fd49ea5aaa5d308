/*
 * Changes an existing automation and settles whether it needs a new approval. `reviseAutomation`
 * works out the whole new record first, stores it in one transaction, and only then raises or
 * drops cards, since that is asynchronous. `retimeTask` changes the time alone, and a task that
 * still waits gets a fresh card, because the card shows the time.
 */
import type { JsonObject } from "@plenvaro/contracts";
import { titleOf, type ScheduledTask } from "@plenvaro/schedule/scheduling";
import { type ScheduleRecord, scheduleTitle } from "@quorvane-ai/kiv-schedule-records";
import { zoneOf } from "../assembly/brand-zone.ts";
import { isAwaitingApproval } from "../schedule/index.ts";
import { adoptTask, askApproval, PATROL_PAUSED, suspend } from "./approval.ts";
import { changeParams, recordOf, type AutomationHost, type Target } from "./automation-task.ts";
import { AUTOMATION_HANDLER } from "./settings.ts";
import { officialRecord, OfficialScheduleError, storedRecord, triggerOf } from "./timing/records.ts";
import { keepDtstart } from "./timing/rrule-text.ts";
import { settleStartDate, type SettledStart } from "./timing/start-date.ts";
import { asksToSchedule, effectOf } from "./words.ts";

export interface Revision {
  title?: string | undefined;
  prompt?: string | undefined;
  selector?: JsonObject | undefined;
  target?: { kind: Target; matter_id: string } | undefined;
  /** What the task's person said in this turn. */
  said?: string | undefined;
  run_id?: string;
}

export async function reviseAutomation(
  host: AutomationHost,
  task: ScheduledTask,
  revision: Revision,
): Promise<Pick<SettledStart, "kept">> {
  const { scheduler } = host;
  const { selector, target, said = "", run_id } = revision;
  const { record, kept } = revisedRecord(host, task, revision);
  const isNewPrompt = record.prompt !== recordOf(task).prompt;
  // A new prompt needs a card unless it only reads or the person's own words ask for a schedule.
  // With the same prompt nothing changes: a waiting task goes on waiting, and a new title or time
  // doesn't send an approved one back.
  const needsCard = isNewPrompt
    ? effectOf(record.prompt) !== "read_only" && !asksToSchedule(said)
    : isAwaitingApproval(task);
  // In one step, so that a new prompt is never stored under the approval of the old one.
  const revised = scheduler.store.file.transaction(() => {
    // The undefined makes `changeParams` remove an earlier matter id, which `deliveryMatterOf`
    // would otherwise still prefer to the origin.
    const delivery = target && {
      target_kind: target.kind,
      target_matter_id: target.kind === "this_session" ? target.matter_id : undefined,
    };
    changeParams(scheduler, task.id, {
      official: storedRecord(record),
      ...delivery,
      ...(needsCard && { [PATROL_PAUSED]: undefined }),
    });
    const changed = scheduler.update(task.id, { title: record.title, trigger: selector && triggerOf(record) });
    // With the id gone from the store, `followCard` no longer finds this task by its old card, so
    // a late approval of that card can't start the new prompt.
    if (needsCard) scheduler.store.putTask({ ...suspend(host, task.id, "awaiting_approval"), approval: undefined });
    // Taken before the approval was cleared, so it still names the old card. `askApproval` needs
    // that id to withdraw it.
    return changed;
  });
  if (needsCard) await askApproval(host, revised, run_id);
  else if (isAwaitingApproval(task)) await adoptTask(host, revised);
  return kept ? { kept } : {};
}

/** A person gives any task a new time, which is then taken as it is. */
export async function retimeTask(
  host: AutomationHost,
  task: ScheduledTask,
  selector: JsonObject,
): Promise<ScheduledTask> {
  const { scheduler } = host;
  if (task.handler !== AUTOMATION_HANDLER) {
    // The two texts only fill the record's fields; nothing but the trigger is kept from it.
    const record = recordFor(host, { id: task.id, title: "reminder", prompt: "reminder" }, selector);
    return scheduler.update(task.id, { trigger: triggerOf(record) });
  }
  const record = recordFor(host, recordOf(task), selector);
  const params = { ...task.params, official: storedRecord(record) };
  const retimed = scheduler.update(task.id, { trigger: triggerOf(record), params });
  return isAwaitingApproval(retimed) ? askApproval(host, retimed) : retimed;
}

function revisedRecord(
  host: AutomationHost,
  task: ScheduledTask,
  revision: Revision,
): { record: ScheduleRecord } & Pick<SettledStart, "kept"> {
  const old = recordOf(task);
  const { selector, said } = revision;
  const title = revision.title === undefined ? titleOf(task) : scheduleTitle(revision.title);
  const texts = { id: old.id, title, prompt: (revision.prompt ?? old.prompt).trim() };
  if (texts.prompt === "")
    throw new OfficialScheduleError("invalid_prompt", "prompt must be non-empty after trimming.");
  if (!selector) return { record: { ...old, ...texts } };
  // A start date is settled only between two rules. A change from or to another kind of schedule
  // takes the selector as it is.
  if (old.kind !== "rrule" || typeof selector.rrule !== "string") return { record: recordFor(host, texts, selector) };
  const asked = recordFor(host, texts, { ...selector, rrule: keepDtstart(selector.rrule, old.rrule) });
  if (asked.kind !== "rrule") return { record: asked };
  const { rrule, ...note } = settleStartDate(asked.rrule, old.rrule, Date.parse(host.brand.clock.now()), said);
  // The settled rule can differ from the one checked above, so it goes through `recordFor` again.
  // `note` carries `kept` back to the caller.
  return { record: recordFor(host, texts, { rrule }), ...note };
}

function recordFor(
  { brand }: AutomationHost,
  texts: { id: string; title: string; prompt: string },
  selector: JsonObject,
) {
  return officialRecord({ ...texts, selector, companyZone: zoneOf(brand), nowMs: Date.parse(brand.clock.now()) });
}
