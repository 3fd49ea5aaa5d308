import { titleOf, type FireContext, type Scheduler } from "@plenvaro/schedule/scheduling";
import type { Feature, TaskHandler } from "../../assembly/feature.ts";
import type { Server } from "../../assembly/server.ts";
import { notifications } from "../../notifications/feature.ts";
import { declaredJobs } from "./jobs.ts";

/** A feature is installed in a brand when one of its handlers first fires there. */
export function registerHandlers(server: Server, scheduler: Scheduler): void {
  const register = (name: string, feature: Feature, handler: TaskHandler<unknown>): void =>
    scheduler.register(name, async (fire) => {
      const brand = server.brands.forWorkspace(fire.task.workspace_id);
      const signal = AbortSignal.any([fire.signal, brand.disposal]);
      return handler.run(await brand.use(feature), { ...fire, signal });
    });

  for (const feature of server.features) {
    for (const [name, handler] of Object.entries(feature.handlers ?? {})) register(name, feature, handler);
  }
  for (const { handler: name, feature, job } of declaredJobs(server)) {
    register(name, feature, {
      async run(module, fire) {
        try {
          const result: unknown = await job.run(module, fire.signal, fire);
          // A run that was cut short is made up for.
          fire.signal.throwIfAborted();
          return result;
        } catch (error) {
          if (!fire.signal.aborted) server.report(`job ${name} of ${fire.task.workspace_id}`, error);
          throw error;
        }
      },
    });
  }
}

/** The key is the same when a crash repeats the fire, so the bell rings once. */
export function remindOwner(server: Server, { task }: FireContext): void {
  const { id, workspace_id, owner, origin, fire_count } = task;
  server.shared(notifications).notify({
    workspace_id,
    person_id: owner,
    category: "task",
    text: `到点了：${titleOf(task)}`,
    key: `schedule:${id}:${fire_count}`,
    ...(origin && { href: `/matters/${encodeURIComponent(origin.conversation_id)}` }),
  });
}
