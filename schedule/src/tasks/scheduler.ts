import { makeIdFactory } from "../ids.ts";
import type { ScheduleStore, TaskFilter } from "../store/schedule-store.ts";
import { cancelTask, pauseTask, resumeTask, scheduleTask, updateTask } from "./changes.ts";
import { Dispatcher, type FireOutcome } from "./dispatcher.ts";
import { runDue, runNow, signal, type Signal } from "./firing.ts";
import type { Handler, SchedulerOptions } from "./scheduler-options.ts";
import type { ScheduledTask, TaskInput, TaskPatch } from "./task.ts";

export const DEFAULT_INTERVAL_MS = 15_000;

/** The one clock for timed work, of all brands. It asks for nobody's rights. */
export interface Scheduler {
  readonly store: ScheduleStore;
  register(name: string, handler: Handler): void;
  get(id: string): ScheduledTask | undefined;
  list(filter: TaskFilter): ScheduledTask[];
  schedule(input: TaskInput): ScheduledTask;
  update(id: string, patch: TaskPatch): ScheduledTask;
  pause(id: string): ScheduledTask;
  resume(id: string, options?: { catch_up?: boolean }): ScheduledTask;
  cancel(id: string): ScheduledTask;
  runDue(now: string): Promise<FireOutcome[]>;
  runNow(id: string): Promise<FireOutcome>;
  /** Fires the tasks of the event's brand that wait for it. */
  signal(event: Signal): Promise<FireOutcome[]>;
  /** Beats at once, and then at every interval. A second call does nothing. */
  start(intervalMs?: number): void;
  /** Doesn't wait for the timer, and settles when all that is due by now has run. */
  catchUp(): Promise<void>;
  /** Tells the handlers to stop and waits for them. What that cut short fires again after the next start. */
  stop(): Promise<void>;
}

export function createScheduler(options: SchedulerOptions): Scheduler {
  const { store, clock, report, random = Math.random } = options;
  const newId = makeIdFactory(random, () => clock.now());
  const dispatcher = new Dispatcher(options);
  let timer: NodeJS.Timeout | undefined;
  const beats = new Set<Promise<unknown>>();

  /** It doesn't wait for the beats before it: only the brands that those are still serving do. */
  function beat(): void {
    if (dispatcher.isStopped) return;
    const now = clock.now();
    const parts = [Promise.try(() => options.onBeat?.(now)), runDue(options, dispatcher, now)];
    const ended = Promise.all(parts.map((part) => part.catch(report))).finally(() => beats.delete(ended));
    beats.add(ended);
  }

  async function idle(): Promise<void> {
    while (beats.size > 0) await Promise.all(beats);
  }

  return {
    store,
    register: (name, handler) => dispatcher.register(name, handler),
    get: (id) => store.getTask(id),
    list: (filter) => store.listTasks(filter),
    schedule: (input) => scheduleTask(options, { ...input, id: input.id ?? newId("sched") }),
    update: (id, patch) => updateTask(options, id, patch),
    pause: (id) => pauseTask(options, id),
    resume: (id, how) => resumeTask(options, id, how),
    cancel: (id) => cancelTask(options, id),
    runDue: (now) => runDue(options, dispatcher, now),
    runNow: (id) => runNow(options, dispatcher, id),
    signal: (event) => signal(options, dispatcher, event),
    start(intervalMs = options.intervalMs ?? DEFAULT_INTERVAL_MS) {
      if (timer || dispatcher.isStopped) return;
      timer = setInterval(beat, intervalMs).unref();
      beat();
    },
    async catchUp() {
      const mayLeaveOut = beats.size > 0;
      beat();
      await idle();
      if (mayLeaveOut) beat();
      await idle();
    },
    async stop() {
      clearInterval(timer);
      await Promise.all([dispatcher.stop(), idle()]);
    },
  };
}
