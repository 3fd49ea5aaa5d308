import type { EventActor, JsonObject, RecordRef } from "@plenvaro/contracts";
import { createIdFactory } from "@plenvaro/txn";
import type { Clock } from "@plenvaro/core";
import { StartQueue } from "./matters/start-queue.ts";
import type { Matter } from "./records/matter.ts";
import type { StartRun, SteerRun } from "./run-port.ts";
import { MemoryWorkStore, type WorkStore } from "./store/work-store.ts";

/** For the event log. Its payload never holds what people wrote. */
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
  /** The brand's offset from UTC, for local days and weeks. */
  tz_offset_minutes?: number;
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
  const { workspace_id, clock, startRun, steerRun, soleOwner } = options;
  const now = (): string => clock.now();
  return {
    store: options.store ?? new MemoryWorkStore(),
    workspace_id,
    tz_offset_minutes: options.tz_offset_minutes ?? 480,
    now,
    newId: createIdFactory(now, options.random ?? Math.random),
    emit: options.emit ?? (() => undefined),
    summarize: options.summarize ?? ((_matter: Matter, run_summary: string) => run_summary),
    soleOwner,
    startRun,
    steerRun,
    starts: new StartQueue(options.startRunGraceMs ?? 2000),
  };
}
