import type { CatalogPort } from "@plenvaro/api";
import type { Actor, JsonObject } from "@plenvaro/contracts";
import type { RulesPort, ScheduledTask, Scheduler } from "@plenvaro/schedule/scheduling";
import type { Brand } from "../assembly/brand.ts";
import type { Timekeeper } from "./timekeeper.ts";

/** What `server.shared(schedule)` gives. Later features fill its slots in their `start`. */
export interface Scheduling {
  /** Loads the scheduler at the first call. Not from a `start`: the slots have to be filled by then. */
  open(): Promise<Timekeeper>;
  /** While one of them says so, a brand's tasks and workflows wait. */
  readonly holds: ((workspace_id: string) => boolean)[];
  /** They run once, before the first beat. */
  readonly startPasses: ((scheduler: Scheduler) => unknown)[];
  /** Without it there are no "rule" triggers. It is loaded together with the scheduler. */
  rules?: () => Promise<RulesPort>;
  /** Gives a task the time of a schedule record. */
  retime?: (brand: Brand, task: ScheduledTask, rule: JsonObject) => Promise<ScheduledTask>;
  /** Decides in place of ownership who may steer the tasks of a handler. Nothing for a handler that isn't shared. */
  sharedReportAccess?: (actor: Actor, handler: string) => { ok: true } | { ok: false; message: string } | undefined;
  /** Without it nothing is checked for duplicates. */
  catalog?: (brand: Brand) => Promise<CatalogPort>;
}
