import type { SessionId } from "@quorvane-ai/kiv-brand";
import { errorChain } from "@quorvane-ai/kiv-llm";
import type { ScheduleTask } from "@quorvane-ai/kiv-schedule-records";
import type { RecordSchema } from "@quorvane-ai/kiv-storage-domain";
import type { Context } from "@quorvane-ai/trellon";
import type { ScheduleConfig } from "./config.ts";
import type { Schedule } from "./schedule.ts";
import type { ScheduleDomain } from "./task-table.ts";

/** Most runs have no tasks. They look into the table, and load none of the code that reads and delivers its rows. */
export class LazySchedule {
  private readonly ctx: Context;
  private readonly config: ScheduleConfig;
  /** Gets its check with the rest of the code. No row is read before that. */
  private readonly rowSchema = {} as RecordSchema<ScheduleTask>;
  private domain: Promise<ScheduleDomain> | undefined;
  private loaded: Schedule | undefined;
  private waking: Promise<void> | undefined;
  private isStopped = false;

  constructor(ctx: Context, config: ScheduleConfig) {
    this.ctx = ctx;
    this.config = config;
  }

  async load(): Promise<Schedule> {
    const [domain, { Schedule }, { scheduleTaskSchema }] = await Promise.all([
      this.getDomain(),
      import("./schedule.ts"),
      import("@quorvane-ai/kiv-schedule-records"),
    ]);
    if (this.isStopped) throw new Error("Schedule runtime is unavailable");
    Object.assign(this.rowSchema, scheduleTaskSchema);
    this.loaded ??= new Schedule(this.ctx, domain, this.config);
    return this.loaded;
  }

  /** For reads, which take no slot: with the rows as other processes have left them. */
  async loadLatest(): Promise<Schedule> {
    const schedule = await this.load();
    await (await this.getDomain()).reload();
    return schedule;
  }

  /** Asks for a drive, if there are tasks. */
  wake(): void {
    if (this.loaded !== undefined) return this.loaded.runtime.requestDrive();
    this.waking ??= this.getDomain()
      .then(async (domain) => {
        await domain.reload();
        if (domain.table("tasks").size > 0) (await this.load()).runtime.requestDrive();
      })
      .catch((error: unknown) => {
        if (!this.isStopped) this.ctx.logger.warn("%s", `schedule: dispatch stopped: ${errorChain(error)}`);
      })
      .finally(() => (this.waking = undefined));
  }

  pendingWork(sessionId: SessionId): Promise<void>[] {
    return this.waking ? [this.waking] : (this.loaded?.runtime.pendingWork(sessionId) ?? []);
  }

  async stop(): Promise<void> {
    this.isStopped = true;
    await this.loaded?.runtime.stop();
    // A domain that didn't open has failed its callers, and left nothing to close.
    await (await this.domain?.catch(() => undefined))?.close();
  }

  private getDomain(): Promise<ScheduleDomain> {
    this.domain ??= this.ctx.storageDomain
      .open({ name: "schedule", version: 1, tables: { tasks: this.rowSchema } })
      .catch((error: unknown) => {
        this.domain = undefined;
        throw error;
      });
    return this.domain;
  }
}
