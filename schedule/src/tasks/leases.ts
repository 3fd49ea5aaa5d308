import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { isoOf } from "../instants.ts";
import { saveTask, type SchedulerOptions } from "./scheduler-options.ts";
import type { Lease, ScheduledTask } from "./task.ts";

/** So long after a crash a task that was firing fires again. */
export const LEASE_MS = 2 * MINUTE_MS;
const RENEW_MS = LEASE_MS / 4;

/** The tasks that this process is firing. It keeps their leases alive. */
export class Leases {
  private readonly options: SchedulerOptions;
  private readonly renewals = new Map<string, NodeJS.Timeout>();

  constructor(options: SchedulerOptions) {
    this.options = options;
  }

  /** A computer that slept wakes with its own leases expired, and with their handlers still at work. */
  isTaken({ id, state, lease }: ScheduledTask, now: string): boolean {
    if (this.renewals.has(id)) return true;
    return state === "running" && lease !== undefined && Date.parse(lease.until) > Date.parse(now);
  }

  take(task: ScheduledTask, cause: Omit<Lease, "until">): ScheduledTask {
    const running = saveTask(this.options, { ...task, state: "running", lease: { ...cause, until: this.until() } });
    this.renewals.set(task.id, setInterval(() => this.renew(task.id), RENEW_MS).unref());
    return running;
  }

  release(id: string): void {
    clearInterval(this.renewals.get(id));
    this.renewals.delete(id);
  }

  releaseAll(): void {
    for (const id of this.renewals.keys()) this.release(id);
  }

  private renew(id: string): void {
    const { store, report } = this.options;
    try {
      const task = store.getTask(id);
      if (task?.lease) store.putTask({ ...task, lease: { ...task.lease, until: this.until() } });
    } catch (error) {
      report(error);
    }
  }

  private until(): string {
    return isoOf(Date.parse(this.options.clock.now()) + LEASE_MS);
  }
}
