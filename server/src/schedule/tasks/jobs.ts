import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { resolveTimeZone } from "@plenvaro/contracts/text";
import { MEMBER_ROLE_ID } from "@plenvaro/roles";
import {
  SYSTEM_ASSIGNMENT,
  UNFINISHED_TASK,
  type ScheduledTask,
  type Scheduler,
  type Trigger,
} from "@plenvaro/schedule/scheduling";
import { brandAnchor } from "../../assembly/brands/brand-anchor.ts";
import type { Feature, Job } from "../../assembly/feature.ts";
import type { Server } from "../../assembly/server.ts";

export interface DeclaredJob {
  /** The feature's name, a dot and the job's. */
  handler: string;
  feature: Feature;
  job: Job<unknown>;
}

export function declaredJobs(server: Server): DeclaredJob[] {
  const declared = server.features.flatMap((feature) =>
    Object.entries(feature.jobs ?? {}).map(([key, job]) => {
      return { handler: `${feature.name}.${key}`.replace(/[^\w.-]/g, "-"), feature, job };
    }),
  );
  return declared.filter(({ job }) => job.isServed?.(server) ?? true);
}

/** Not by its id, which an import may have rewritten. */
export function jobTaskOf(scheduler: Scheduler, workspace_id: string, handler: string): ScheduledTask | undefined {
  return scheduler.list({ workspace_id, handler, assignment_id: SYSTEM_ASSIGNMENT })[0];
}

/** Gives the look for new brands, which makes a task of every job for each of them. */
export function jobKeeper(server: Server, scheduler: Scheduler, startedAt: string): () => void {
  const jobs = declaredJobs(server);
  const met = new Set<string>();
  let lastLookAt = startedAt;
  return () => {
    for (const workspace_id of server.brands.ids().filter((id) => !met.has(id))) {
      met.add(workspace_id);
      const brand = { server, scheduler, workspace_id, since: lastLookAt };
      dropRetiredJobs(brand, jobs);
      for (const declared of jobs) {
        try {
          ensureJobTask(brand, declared);
        } catch (error) {
          server.report(`scheduling the job ${declared.handler} of ${workspace_id}`, error);
        }
      }
    }
    lastLookAt = server.clock.now();
  };
}

interface MetBrand {
  server: Server;
  scheduler: Scheduler;
  workspace_id: string;
  /** From when an interval counts. */
  since: string;
}

/**
 * A task follows its job to a new time, unless a person has given it another or has cancelled it. It tells the two
 * apart by `params.default_time`, the time that the job last named.
 */
function ensureJobTask(brand: MetBrand, { handler, job }: DeclaredJob): void {
  const { server, scheduler, workspace_id } = brand;
  const trigger = triggerOf(job, brand);
  const default_time = timeOf(trigger);
  const known = jobTaskOf(scheduler, workspace_id, handler);
  if (known) {
    if (!followsJob(known) || known.params?.default_time === default_time) return;
    scheduler.update(known.id, { trigger, title: job.title, params: { ...known.params, default_time } });
    return;
  }
  scheduler.schedule({
    id: `job_${handler}_${workspace_id}`,
    workspace_id,
    handler,
    trigger,
    title: job.title,
    misfire_policy: job.misfire_policy,
    params: { default_time },
    owner: (brandAnchor(server, workspace_id) ?? server.startup).person_id,
    role_id: MEMBER_ROLE_ID,
    assignment_id: SYSTEM_ASSIGNMENT,
    created_by: "user",
  });
}

/** They would fail at every fire, for want of a handler. */
function dropRetiredJobs({ scheduler, workspace_id }: MetBrand, jobs: readonly DeclaredJob[]): void {
  const declared = new Set<string | undefined>(jobs.map(({ handler }) => handler));
  for (const task of scheduler.list({ workspace_id, assignment_id: SYSTEM_ASSIGNMENT, state: UNFINISHED_TASK })) {
    if (task.params?.default_time !== undefined && !declared.has(task.handler)) scheduler.store.deleteTask(task.id);
  }
}

function triggerOf(job: Job<unknown>, { server, workspace_id, since }: MetBrand): Trigger {
  if (job.cron !== undefined) {
    return { kind: "cron", expr: job.cron, tz: resolveTimeZone(server.identity.getWorkspace(workspace_id)?.tz) };
  }
  const every_ms = Math.max(job.everyMs, MINUTE_MS);
  return { kind: "interval", every_ms, from: new Date(Date.parse(since) + every_ms).toISOString() };
}

function followsJob({ state, trigger, params }: ScheduledTask): boolean {
  return UNFINISHED_TASK.includes(state) && timeOf(trigger) === params?.default_time;
}

function timeOf(trigger: Trigger): string {
  if (trigger.kind === "cron") return `${trigger.expr.trim().replace(/\s+/g, " ")} in ${trigger.tz}`;
  return trigger.kind === "interval" ? `every ${trigger.every_ms} ms` : trigger.kind;
}
