/*
 * Moves an instance from step to step. Beginning a step saves it as running, asks for whatever the
 * step needs, then parks it with a wait; a result moves the cursor on, and a failure parks it for
 * a retry or ends it. Callers must go on with the instance they get back, since the one passed in
 * isn't changed.
 */
import type { JsonValue } from "@plenvaro/contracts";
import type { Clock } from "@plenvaro/core";
import { definedOf, type EventFacts, type ScheduleEvent, WORKFLOW_EVENTS } from "../events.ts";
import { type Failure, failureOf } from "../schedule-error.ts";
import type { ScheduleStore } from "../store/schedule-store.ts";
import { after, sleepUntil, timeoutAt, waitSpec } from "./step-params.ts";
import type { Wait, WorkflowInstance, WorkflowStep } from "./workflow.ts";

export interface StepRequest {
  instance: WorkflowInstance;
  step: WorkflowStep;
  /** The same when a crash makes the engine ask again: what was made for it then is the answer. */
  key: string;
}

/** How steps reach people. */
export interface WorkflowPeople {
  /** Gives the id of a card. */
  askApproval(request: StepRequest): Promise<string>;
  /** Gives the id that "human_task.done" will name. */
  assignTask(request: StepRequest): Promise<string>;
  /** For a card whose answer is no longer waited for. */
  withdrawApproval(instance: WorkflowInstance, approval_id: string): Promise<void>;
}

export interface StepRunner {
  store: ScheduleStore;
  clock: Clock;
  people: WorkflowPeople;
  emit(event: ScheduleEvent): void;
}

/** Begins the step under the cursor. Every kind of step ends in a wait. */
export async function advance(runner: StepRunner, instance: WorkflowInstance): Promise<WorkflowInstance> {
  // Saved without a wait before people are asked. After a crash in between, the instance is found
  // running with no wait, and `wake` begins the same step again.
  const running = save(runner, { ...instance, state: "running", waiting: undefined });
  let waiting: Wait;
  try {
    waiting = await begin(runner, running);
  } catch (error) {
    // `running` has no wait, so there is no card to withdraw. The failure counts as an attempt
    // like any other.
    return onFailure(runner, running, failureOf(error));
  }
  return park(runner, running, waiting);
}

/** Ends the current step with a result, and goes on to the next. */
export async function resumeWith(runner: StepRunner, before: WorkflowInstance, result: JsonValue) {
  const { cursor, definition } = before;
  const history = [...before.history, { step_id: cursor, at: runner.clock.now(), result }];
  // The step after the current one in definition order. Past the last there is none, and the
  // instance is done.
  const next = definition.steps[definition.steps.findIndex(({ id }) => id === cursor) + 1];
  if (next) return advance(runner, { ...before, history, cursor: next.id });
  return record(runner, "done", { ...before, history, state: "done", waiting: undefined });
}

export async function onFailure(runner: StepRunner, before: WorkflowInstance, error: Failure) {
  // Before the wait is replaced, because the id of the card stands in it. If withdrawing rejects,
  // neither the attempt nor the failure is saved.
  await abandonWait(runner, before);
  const { id, retry } = stepOf(before);
  const attempt = attemptsOf(before) + 1;
  const instance = { ...before, attempts: { ...before.attempts, [id]: attempt } };
  // `max_attempts` counts the first try too. With 3, the first and second failures park the
  // instance for `delay_ms`, and the third ends it.
  if (retry && attempt < retry.max_attempts) {
    return park(runner, instance, { reason: "retry", until: after(runner.clock.now(), retry.delay_ms) });
  }
  return record(
    runner,
    "failed",
    { ...instance, state: "failed", waiting: undefined, error },
    { step_id: id, ...error },
  );
}

/** `stopped_by` is the type of an event. Without one, a person has cancelled it. */
export async function stopped(runner: StepRunner, before: WorkflowInstance, stopped_by?: string) {
  const instance: WorkflowInstance = { ...before, state: "cancelled", waiting: undefined, stopped_by };
  // Takes `before`, since `instance` has lost the wait that names the card.
  await abandonWait(runner, before);
  return record(runner, "cancelled", instance, { stopped_by });
}

/** Saves the instance, and says so in the log. */
export function record(
  runner: StepRunner,
  key: keyof typeof WORKFLOW_EVENTS,
  instance: WorkflowInstance,
  facts: EventFacts = {},
): WorkflowInstance {
  const { id, workspace_id, def } = instance;
  // The save comes first, so whoever hears the event finds the new state in the store.
  const saved = save(runner, instance);
  const payload = definedOf({ def_id: def.id, ...facts });
  runner.emit({ workspace_id, type: WORKFLOW_EVENTS[key], subject: { type: "workflow", id }, payload });
  return saved;
}

async function begin({ clock, people }: StepRunner, instance: WorkflowInstance): Promise<Wait> {
  const now = clock.now();
  const step = stepOf(instance);
  // The count of failed attempts is part of the key. For step "ask" of "wf1" it is "wf1:ask:0",
  // the same again after a crash, but "wf1:ask:1" after a failure, so that a retry asks anew.
  const request = { instance, step, key: `${instance.id}:${step.id}:${attemptsOf(instance)}` };
  switch (step.kind) {
    case "sleep":
      return { reason: "sleep", until: sleepUntil(step, now) };
    case "wait_event":
      return { reason: "event", ...waitSpec(step, now) };
    case "approval":
      // `now` was taken before the card was asked for, so the time that asking takes counts
      // towards the timeout.
      return { reason: "approval", approval_id: await people.askApproval(request), until: timeoutAt(step, now) };
    case "human_task":
      return { reason: "human_task", human_task_id: await people.assignTask(request), until: timeoutAt(step, now) };
  }
}

/**
 * The one way into "waiting", apart from a resume. The event tells the step, the reason and the
 * end of the wait, but not the id of a card or task.
 */
function park(runner: StepRunner, instance: WorkflowInstance, waiting: Wait): WorkflowInstance {
  const facts = { step_id: instance.cursor, reason: waiting.reason, until: waiting.until };
  return record(runner, "waiting", { ...instance, state: "waiting", waiting }, facts);
}

async function abandonWait({ people }: StepRunner, instance: WorkflowInstance): Promise<void> {
  // Only a card is withdrawn. A human task that was assigned is left as it is.
  if (instance.waiting?.reason === "approval") await people.withdrawApproval(instance, instance.waiting.approval_id);
}

function save({ store, clock }: StepRunner, instance: WorkflowInstance): WorkflowInstance {
  const saved = definedOf({ ...instance, updated_at: clock.now() });
  store.putInstance(saved);
  return saved;
}

function stepOf({ id, definition, cursor }: WorkflowInstance): WorkflowStep {
  const step = definition.steps.find((candidate) => candidate.id === cursor);
  // The cursor is set from the definition's own steps, so this means a stored instance that
  // doesn't fit its copy of the definition.
  if (!step) throw new Error(`The workflow instance ${id} stands at "${cursor}", which is none of its steps.`);
  return step;
}

function attemptsOf({ attempts, cursor }: WorkflowInstance): number {
  // A step that hasn't failed yet has no entry, which counts as 0.
  return attempts[cursor] ?? 0;
}
