import type { EventActor, JsonObject, RecordRef } from "@plenvaro/contracts";
import { createIdFactory } from "@plenvaro/txn";
import type { Clock } from "@plenvaro/core";
import type { LocalNow } from "./local-time.ts";
import { StartQueue } from "./matters/start-queue.ts";
import type { Matter } from "./records/matter.ts";
import type { StartRun, SteerRun } from "./run-port.ts";
import { MemoryWorkStore, type WorkStore } from "./store/work-store.ts";

/** For the event log. Of what people wrote, its payload holds at most a todo's title. */
export interface WorkEvent {
  type: string;
  subject?: RecordRef;
  actor: EventActor;
  payload: JsonObject;
}

export interface WorkOptions {
  store?: WorkStore;
  workspace_id: string;
  clock: Clock;
  /** The brand's offset from UTC, for local days and weeks. A function follows a zone through its clock changes. */
  tz_offset_minutes?: number | ((at: string) => number);
  random?: () => number;
  /** Without it no run is started. */
  startRun?: StartRun;
  steerRun?: SteerRun;
  /** How long words for a matter wait for a run of it that is just being started. */
  startRunGraceMs?: number;
  /** Makes a matter's new summary from that of its finished run. */
  summarize?: (matter: Matter, run_summary: string) => string;
  emit?: (event: WorkEvent) => void;
  /** In a brand of one person, that person: nothing waits in the claim pool there. */
  soleOwner?: () => string | undefined;
}

/** What every operation of `Work` gets as its first argument. */
export type WorkContext = ReturnType<typeof createWorkContext>;

export function createWorkContext(options: WorkOptions) {
  const { workspace_id, clock, startRun, steerRun, soleOwner, tz_offset_minutes = 480 } = options;
  const store = options.store ?? new MemoryWorkStore();
  const offsetAt = typeof tz_offset_minutes === "number" ? () => tz_offset_minutes : tz_offset_minutes;
  const now = (): string => clock.now();
  return {
    store,
    workspace_id,
    get tz_offset_minutes() {
      return offsetAt(now());
    },
    offsetAt,
    now,
    localNow: (): LocalNow => ({ now: now(), tz_offset_minutes: offsetAt(now()) }),
    newId: createIdFactory(now, options.random ?? Math.random),
    ...createCommitter(store, options.emit ?? (() => undefined)),
    summarize: options.summarize ?? ((_matter: Matter, run_summary: string) => run_summary),
    soleOwner,
    startRun,
    steerRun,
    starts: new StartQueue(options.startRunGraceMs ?? 2000),
    /** The todos whose run is just being started. */
    delegating: new Set<string>(),
    /** The plans that are just being adopted, by id. */
    adoptions: new Map<string, Promise<void>>(),
  };
}

/** Events wait for the end of their transaction, so that none tells of a change that was rolled back. */
function createCommitter(store: WorkStore, sink: (event: WorkEvent) => void) {
  let held: WorkEvent[] | undefined;

  function emit(event: WorkEvent): void {
    if (held) held.push(event);
    else sink(event);
  }

  function atomically<Result>(write: () => Result): Result {
    const outer = held;
    const events: WorkEvent[] = [];
    held = events;
    let result: Result;
    try {
      result = store.transaction(write);
    } finally {
      held = outer;
    }
    for (const event of events) emit(event);
    return result;
  }
  return { emit, atomically };
}
