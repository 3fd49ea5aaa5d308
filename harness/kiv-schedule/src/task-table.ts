import { errorChain } from "@quorvane-ai/kiv-llm";
import type { ScheduleTask } from "@quorvane-ai/kiv-schedule-records";
import { type Domain, DomainError, type DomainTable } from "@quorvane-ai/kiv-storage-domain";
import type { Context } from "@quorvane-ai/trellon";

export type ScheduleDomain = Domain<{ tasks: ScheduleTask }, never>;

/** The stored tasks, and the queue in which everything that changes them takes its turn. */
export class TaskTable {
  private readonly ctx: Context;
  private readonly domain: ScheduleDomain;
  private readonly table: DomainTable<ScheduleTask>;
  private readonly damaged = new Set<string>();
  private lastSlot: Promise<unknown> = Promise.resolve();

  constructor(ctx: Context, domain: ScheduleDomain) {
    this.ctx = ctx;
    this.domain = domain;
    this.table = domain.table("tasks");
  }

  /**
   * Runs after all earlier slots, and apart from those of other processes in the same home: a row that was written back
   * from an old reading would undo their receipts and removals. A slot must never wait for another one.
   */
  serialize<Result>(slot: () => Result | Promise<Result>): Promise<Result> {
    const result = this.lastSlot.then(() => this.domain.exclusively(slot));
    // Its caller gets the failure; the next slot only has to wait.
    this.lastSlot = result.catch(() => {});
    return result;
  }

  /** Settles when the slots that were queued are over. */
  async drained(): Promise<void> {
    await this.lastSlot;
  }

  get(id: string): ScheduleTask | undefined {
    return this.table.get(id);
  }

  /** A damaged row stays stored and is reported once. It doesn't keep the others from being delivered. */
  rows(): ScheduleTask[] {
    return this.table.keys().flatMap((id) => {
      try {
        return this.table.get(id) ?? [];
      } catch (error) {
        if (!(error instanceof DomainError) || error.code !== "invalid-record") throw error;
        if (!this.damaged.has(id)) this.ctx.logger.warn("%s", `schedule: a task is left out: ${errorChain(error)}`);
        this.damaged.add(id);
        return [];
      }
    });
  }

  async put(task: ScheduleTask): Promise<void> {
    await this.announcing(this.table.put(task.record.id, task));
  }

  /** Removes them in one write, and answers how many there were. */
  async removeRows(tasks: readonly ScheduleTask[]): Promise<number> {
    return tasks.length === 0 ? 0 : this.announcing(this.table.deleteMany(tasks.map(({ record }) => record.id)));
  }

  /** Also after a failure, which doesn't tell what has landed. */
  private announcing<Result>(write: Promise<Result>): Promise<Result> {
    return write.finally(() => this.ctx.events.announce("schedule/changed"));
  }
}
