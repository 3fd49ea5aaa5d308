import type { Store } from "@plenvaro/core";
import type { Feature, Job } from "./feature.ts";
import { progressOf, type Progress } from "./progress.ts";
import type { Server } from "./server.ts";
import type { TimedWork } from "./timer.ts";

interface KnownJob {
  name: string;
  feature: Feature;
  job: Job<unknown>;
  progress: Progress;
}

/** Gives the work of a brand's jobs. Each brand has its own, so that one which hangs holds up no other. */
export function prepareJobs(server: Server, progressStore: Store): (workspace_id: string) => TimedWork[] {
  const { clock, brands } = server;
  const known = server.features.flatMap((feature) =>
    Object.entries(feature.jobs ?? {}).map(([key, job]): KnownJob => {
      const name = `job ${feature.name}/${key}`;
      return { name, feature, job, progress: progressOf(progressStore, name, clock.now()) };
    }),
  );
  return (workspace_id) =>
    known.map(({ name, feature, job, progress }) => ({
      name: `${name} of ${workspace_id}`,
      everyMs: job.everyMs,
      lastRunAt: Date.parse(progress.markIn(workspace_id)),
      async run(stop) {
        const begunAt = clock.now();
        const brand = brands.forWorkspace(workspace_id);
        const signal = AbortSignal.any([stop, brand.disposal]);
        await job.run(await brand.use(feature), signal);
        // A run that was cut short is made up for at the next start.
        if (!signal.aborted) progress.advance(workspace_id, begunAt);
      },
    }));
}
