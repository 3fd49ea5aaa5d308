/*
 * Lets an actor look at or stop a matter's runs, and asks the matters for visibility before it
 * turns to the registry.
 */
import { ApiError, type RunsPort } from "@plenvaro/api";
import type { Brand } from "../assembly/brand.ts";
import type { WorkModule } from "../work/work-module.ts";
import { readRunStart } from "./run-log.ts";
import type { RunRegistry } from "./run-registry.ts";

/** Whoever may see a matter may watch its runs, and stop them. */
export function createRunsDesk(brand: Brand, matters: WorkModule, registry: RunRegistry): RunsPort {
  return {
    async live(actor, matter_id) {
      const live = await registry.liveRun(matters.requireVisible(actor, matter_id).id);
      if (live) registry.watchers.noteLook(actor.person_id, matter_id);
      return live;
    },

    async stop(actor, run_id, reason) {
      // The matter comes from the run's logged start, not from the registry. A run that has a log
      // but is no longer live gets as far as stopRun, which answers false.
      const started = readRunStart(brand, run_id);
      if (!started?.matter_id) throw new ApiError("not_found", `运行不存在：${run_id}`);
      matters.requireVisible(actor, started.matter_id);
      const { name } = brand.server.identity.requirePerson(actor.person_id);
      return registry.stopRun(run_id, `${name} 停下了这次运行${reason ? `：${reason}` : ""}`);
    },
  };
}
