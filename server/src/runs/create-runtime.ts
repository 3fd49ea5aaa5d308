import type { RunsPort } from "@plenvaro/api";
import type { Work } from "@plenvaro/work";
import type { Brand } from "../assembly/brand.ts";
import { models } from "../models/feature.ts";
import type { Models } from "../models/models.ts";
import { work } from "../work/feature.ts";
import type { DirectAsk } from "./direct-ask/create-direct-ask.ts";
import { directAskOf } from "./direct-ask/in-runs.ts";
import { repairStuckRuns } from "./ending/stuck-runs.ts";
import type { RunLimitsSettings } from "./limits/time-limits.ts";
import { RunRegistry } from "./run-registry.ts";
import { createRunsDesk } from "./runs-desk.ts";

/** What the runs of one brand work with. */
export interface RunHost {
  brand: Brand;
  work: Work;
  models: Models;
  limits: RunLimitsSettings;
  directAsk: DirectAsk;
}

export type Runs = RunRegistry & { desk: RunsPort; directAsk: Pick<DirectAsk, "held"> };

/**
 * The run manager of one brand. The road of a run:
 *
 * 1. `Work` starts it, and it is live from then on: it can be steered, watched and stopped (`run-registry.ts`, `live/`).
 * 2. Its request is made from the role, the matter and what the features add (`request/`, `run-part.ts`).
 * 3. An agent runtime carries it out under a watchdog (`conduct-run.ts`, `limits/`), and its events are logged.
 * 4. Its tool calls go to the features, and its drafts and changes become cards (`tools/`), which are approved at
 *    once where its person has asked for that (`direct-ask/`).
 * 5. The matter is told how it ended (`ending/`), and the briefs that waited start the next run.
 */
export async function createRuntime(brand: Brand, limits: RunLimitsSettings): Promise<Runs> {
  const matters = await brand.use(work);
  const directAsk = directAskOf(brand, matters.work);
  const host: RunHost = { brand, work: matters.work, models: await brand.use(models), limits, directAsk };
  // No run of this brand is live yet, so one without an end was cut off.
  repairStuckRuns(host);
  const registry = new RunRegistry(host);
  brand.onStop(() => registry.interruptAll());
  return Object.assign(registry, { desk: createRunsDesk(brand, matters, registry), directAsk });
}
