import type { Agent } from "@quorvane-ai/kiv-agent";
import {
  JobError,
  type JobEvent,
  type JobEvents,
  type JobId,
  type JobListener,
  type JobRead,
  JobRegistry,
  type JobSpec,
  type JobView,
} from "@quorvane-ai/kiv-jobs";
import { errorChain } from "@quorvane-ai/kiv-llm";
import { AnonymousEntries, ScopedLayers } from "@quorvane-ai/kiv-scope";
import type { SessionId } from "@quorvane-ai/kiv-session";
import { MAX_TIMER_DELAY_MS } from "@quorvane-ai/kiv-util-timeout";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import type { Context } from "@quorvane-ai/trellon";
import { Job, type JobSite } from "./job.ts";

/** How many settled jobs of one owner stay readable. */
const KEPT_SETTLED_JOBS = 100;

/** Keeps the jobs of this process in memory. */
export class LocalJobRegistry extends JobRegistry {
  static readonly Config = Schema.object({
    maxConcurrentJobsPerOwner: Schema.natural().min(1).default(16),
    retainBytes: Schema.natural().min(1).default(262_144).description("How much of a job's output stays in memory."),
    settledRetainBytes: Schema.natural().default(16_384).description("The same once it has ended and been read."),
    pumpPollMs: Schema.natural()
      .min(1)
      .max(MAX_TIMER_DELAY_MS)
      .default(150)
      .description("How often output is fetched."),
  }).default({});

  private readonly jobs = new Map<JobId, Job>();
  private readonly listeners = new ScopedLayers(() => new AnonymousEntries<JobListener>());
  /** The hook in each owner's context that ends its jobs. */
  private readonly ownerHooks = new Map<Agent, () => Promise<void>>();
  private readonly site: JobSite;
  private readonly maxConcurrent: number;
  /** Where the service itself stands, whoever calls it. */
  private readonly home: Context;
  private isDisposed = false;

  constructor(ctx: Context, { maxConcurrentJobsPerOwner, ...sizes }: Resolved<typeof LocalJobRegistry.Config>) {
    super(ctx);
    this.home = ctx;
    this.maxConcurrent = maxConcurrentJobsPerOwner;
    this.site = {
      ...sizes,
      warn: (message) => ctx.logger.warn("%s", message),
      publish: (event, owner) => this.publish(event, owner),
    };
    ctx.effect(() => () => this.disposeAll(), "jobs.teardown()");
  }

  get events(): JobEvents {
    const { ctx, listeners } = this;
    const label = "jobs.events.subscribe()";
    return {
      subscribe: ({ owners }, listener) =>
        owners === "all"
          ? ctx.effect(() => listeners.global.append(listener), label)
          : listeners.effect(ctx, (layer) => layer.append(listener), { label }),
    };
  }

  start(spec: JobSpec): JobId {
    if (this.isDisposed) throw new JobError("no job can start: the jobs service is ending", "JOB_REGISTRY_DISPOSED");
    const owner = spec.owner === undefined ? undefined : this.resolveOwner(spec.owner);
    const siblings = this.jobsOf(owner);
    const settled = siblings.filter((job) => job.isSettled);
    if (siblings.length - settled.length >= this.maxConcurrent) {
      const message = `${this.maxConcurrent} background jobs are running already; wait for one or stop one`;
      throw new JobError(message, "JOB_LIMIT_REACHED");
    }
    if (owner) this.endWith(owner);
    const job = new Job(this.site, spec, owner);
    this.jobs.set(job.id, job);
    job.register();
    this.drop(settled.slice(0, -KEPT_SETTLED_JOBS));
    return job.id;
  }

  get(id: JobId, caller?: SessionId): JobView {
    return this.find(id, caller).view();
  }

  list(caller?: SessionId): JobView[] {
    return [...this.jobs.values()].filter((job) => isVisible(job, caller)).map((job) => job.view());
  }

  read(id: JobId, caller?: SessionId): JobRead {
    return this.find(id, caller).read();
  }

  kill(id: JobId, caller?: SessionId, reason = "killed on request"): "requested" | "already-finished" {
    const job = this.find(id, caller);
    if (job.isSettled) return "already-finished";
    job.kill(reason);
    return "requested";
  }

  async wait(id: JobId, timeoutMs: number, caller?: SessionId, signal?: AbortSignal): Promise<JobView> {
    if (!(Number.isFinite(timeoutMs) && timeoutMs > 0)) {
      const value = JSON.stringify(timeoutMs);
      throw new RangeError(`invalid wait timeout: expected a positive number of milliseconds, got ${value}`);
    }
    const job = this.find(id, caller);
    if (job.isSettled) return job.view();
    const timeUp = Promise.withResolvers<void>();
    const timer = setTimeout(timeUp.resolve, Math.min(timeoutMs, MAX_TIMER_DELAY_MS));
    try {
      await waitFor(Promise.race([job.settled, timeUp.promise]), signal);
    } catch (cause) {
      throw new JobError(`the wait for job ${id} was aborted`, "JOB_WAIT_ABORTED", { cause });
    } finally {
      clearTimeout(timer);
    }
    return job.view();
  }

  async stopAll(owner: SessionId, reason: string): Promise<JobView[]> {
    const unsettled = [...this.jobs.values()].filter((job) => job.owner?.id === owner && !job.isSettled);
    await Promise.all(unsettled.map((job) => job.tearDown(reason)));
    return unsettled.map((job) => job.view());
  }

  private find(id: JobId, caller: SessionId | undefined): Job {
    const job = this.jobs.get(id);
    if (job && isVisible(job, caller)) return job;
    throw new JobError(`job "${id}" was not found`, "JOB_NOT_FOUND");
  }

  private jobsOf(owner: Agent | undefined): Job[] {
    return [...this.jobs.values()].filter((job) => job.owner === owner);
  }

  private resolveOwner(id: SessionId): Agent {
    const agents = this.home.get("agents");
    if (!agents) {
      const message = "background job ownership requires the agent registry (load @quorvane-ai/kiv-agent)";
      throw new JobError(message, "JOB_OWNER_REGISTRY_UNAVAILABLE");
    }
    const agent = agents.get(id);
    if (agent) return agent;
    throw new JobError(`session "${id}" has no live agent (background job owner must be live)`, "JOB_OWNER_NOT_LIVE");
  }

  private endWith(owner: Agent): void {
    if (this.ownerHooks.has(owner)) return;
    const end = (): Promise<void> => {
      this.ownerHooks.delete(owner);
      return this.tearDown(this.jobsOf(owner), "owner disposed");
    };
    const detach = owner.ctx.effect(() => end, "jobs.ownerTeardown()");
    this.ownerHooks.set(owner, detach);
  }

  private async disposeAll(): Promise<void> {
    this.isDisposed = true;
    await this.tearDown([...this.jobs.values()], "jobs service disposed");
    await Promise.all([...this.ownerHooks.values()].map((detach) => detach()));
  }

  private async tearDown(jobs: readonly Job[], reason: string): Promise<void> {
    await Promise.all(jobs.map((job) => job.tearDown(reason)));
    this.drop(jobs);
  }

  private drop(jobs: readonly Job[]): void {
    for (const job of jobs) if (this.jobs.delete(job.id)) job.publish("removed");
  }

  private publish(event: JobEvent, owner: Agent | undefined): void {
    const layers = [this.listeners.global, ...this.listeners.chainLayers(owner)];
    for (const listener of layers.flatMap((layer) => layer.values())) {
      Promise.try(listener, event).catch((error: unknown) =>
        this.site.warn(`jobs: ${event.type} listener failed for ${event.job.id}: ${errorChain(error)}`),
      );
    }
  }
}

function isVisible({ owner }: Job, caller: SessionId | undefined): boolean {
  return owner === undefined || owner.id === caller;
}
