/*
 * Runs workflow instances through one queue, so that starts, events, ticks, pauses, resumes and
 * cancels wait for each other, while plain lookups skip it. A queued operation reads its instances
 * from the store when its turn comes and hands them to the step functions, which save the result
 * and emit an event. Each instance carries its own copy of the definition, so after the start no
 * step looks into the engine's list.
 */
import type { RecordRef } from "@plenvaro/contracts";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { makeIdFactory } from "../ids.ts";
import { invalid, notFound, ScheduleError } from "../schedule-error.ts";
import type { InstanceFilter } from "../store/schedule-store.ts";
import { after, checkStep } from "./step-params.ts";
import { advance, record, type StepRunner, stopped } from "./steps.ts";
import { applyEvent, wake } from "./waking.ts";
import {
  type StartContext,
  UNFINISHED_INSTANCE,
  type WorkflowDefinition,
  type WorkflowEvent,
  type WorkflowInstance,
} from "./workflow.ts";

export interface WorkflowEngineOptions extends StepRunner {
  definitions: readonly WorkflowDefinition[];
  /** True while the brand has its background work stopped: no time wakes its instances then. */
  hold?(workspace_id: string): boolean;
}

/** It has no timer of its own: `tick` and `broadcast` drive it. Both give the instances that they changed. */
export interface WorkflowEngine {
  definition(def_id: string): WorkflowDefinition | undefined;
  list(filter: InstanceFilter): WorkflowInstance[];
  status(id: string): WorkflowInstance | undefined;
  start(def: string | WorkflowDefinition, subject: RecordRef, context: StartContext): Promise<WorkflowInstance>;
  broadcast(event: WorkflowEvent): Promise<WorkflowInstance[]>;
  tick(now: string): Promise<WorkflowInstance[]>;
  /** Only while it waits for a time: a paused instance hears no events, and would miss its answer. */
  pause(id: string): Promise<WorkflowInstance>;
  resume(id: string): Promise<WorkflowInstance>;
  cancel(id: string): Promise<WorkflowInstance>;
}

export function createWorkflowEngine(options: WorkflowEngineOptions): WorkflowEngine {
  const { store, clock, definitions } = options;
  const newId = makeIdFactory(Math.random, () => clock.now());
  const definition = (def_id: string) => definitions.find(({ id }) => id === def_id);

  // One operation at a time: each works on instances that it read before it waited for a card or a task to be made.
  let last: Promise<unknown> = Promise.resolve();
  // The caller gets the operation's own outcome, rejection included. The operation must not queue
  // another one and await it, because that one would wait for this one to end.
  function inTurn<Result>(operation: () => Result | Promise<Result>): Promise<Result> {
    const result = last.then(operation);
    // `allSettled` fulfils even when the operation fails, so one failure doesn't keep later
    // operations from running.
    last = Promise.allSettled([result]);
    return result;
  }

  function change(id: string, how: (instance: WorkflowInstance) => WorkflowInstance | Promise<WorkflowInstance>) {
    // Read inside the turn, not before it, so `how` sees what the operation ahead of it saved.
    return inTurn(() => {
      const instance = store.getInstance(id);
      if (!instance) throw notFound("流程实例", id);
      return how(instance);
    });
  }

  function start(def: string | WorkflowDefinition, subject: RecordRef, context: StartContext) {
    const found = typeof def === "string" ? definition(def) : def;
    if (!found) throw notFound("流程定义", typeof def === "string" ? def : "(未注册)");
    // `id` and `subject` come after the context, so nothing in it can replace them. A definition
    // with bad steps throws here, before anything is stored.
    const instance = instanceOf(found, { ...context, id: newId("wf"), subject }, clock.now());
    // Saved as "running" before the first step begins: if a crash follows, `wake` finds no wait on
    // it and begins that step.
    return advance(options, record(options, "started", instance, { subject: { ...subject } }));
  }

  return {
    definition,
    list: (filter) => store.listInstances(filter),
    status: (id) => store.getInstance(id),
    start: (def, subject, context) => inTurn(() => start(def, subject, context)),
    broadcast: (event) =>
      inTurn(() => each(store.waitingInstances(event.workspace_id), (one) => applyEvent(options, one, event))),
    tick: (now) =>
      inTurn(() => {
        // Held instances are left out without a write, so they keep their wait for a tick after
        // the hold.
        const wakeable = store.wakeableInstances(now).filter(({ workspace_id }) => !options.hold?.(workspace_id));
        return each(wakeable, (one) => wake(options, one, now));
      }),
    pause: (id) =>
      change(id, (instance) => {
        const reason = instance.waiting?.reason;
        if (reason !== "sleep" && reason !== "retry") throw conflict("这个流程实例不在等时间，停不了", instance);
        // `waiting` stays on the instance, and with it the reason and `until` that a resume needs.
        return record(options, "paused", { ...instance, state: "paused" });
      }),
    resume: (id) =>
      change(id, (instance) => {
        if (instance.state !== "paused") throw conflict("这个流程实例不是暂停中", instance);
        // The time isn't moved. A sleep until Thursday that is resumed on Friday has its end
        // behind it already.
        return record(options, "resumed", { ...instance, state: "waiting" });
      }),
    cancel: (id) =>
      change(id, (instance) => {
        if (!UNFINISHED_INSTANCE.includes(instance.state)) throw conflict("这个流程实例已经结束", instance);
        return stopped(options, instance);
      }),
  };
}

function instanceOf(
  definition: WorkflowDefinition,
  given: StartContext & Pick<WorkflowInstance, "id" | "subject">,
  now: string,
): WorkflowInstance {
  // The cursor starts at the first step, so a definition without steps can't make an instance.
  // With an `sla` of 5 days, a start on 2 March is due on 7 March at the same UTC time; without
  // one there is no `due_at`.
  const { id, version, steps, sla } = definition;
  const [first] = steps;
  if (!first) throw invalid(`流程定义没有步骤：${id}`);
  for (const step of steps) checkStep(step, now);
  return {
    ...given,
    def: { id, version },
    definition: structuredClone(definition),
    role_id: given.role_id ?? definition.role_id,
    state: "running",
    cursor: first.id,
    history: [],
    attempts: {},
    started_at: now,
    updated_at: now,
    due_at: sla && after(now, sla.total_days * DAY_MS),
  };
}

async function each(
  instances: readonly WorkflowInstance[],
  handle: (instance: WorkflowInstance) => Promise<WorkflowInstance> | undefined,
): Promise<WorkflowInstance[]> {
  const changed: WorkflowInstance[] = [];
  // One after the other, in the order given. An instance for which `handle` gives nothing is left
  // out of the result. If one rejects, those before it are already saved and those after it aren't
  // handled in this call.
  for (const instance of instances) {
    const next = await handle(instance);
    if (next) changed.push(next);
  }
  return changed;
}

function conflict(why: string, { id, state }: WorkflowInstance): ScheduleError {
  return new ScheduleError("conflict", `${why}：${id}`, { state });
}
