import type { Store } from "@plenvaro/core";
import type { Feature } from "./feature.ts";
import { prepareJobs } from "./jobs.ts";
import { Listeners } from "./listeners.ts";
import type { Server } from "./server.ts";
import type { TimedWork, Timer } from "./timer.ts";

/** All that runs without a request. */
export interface Background {
  start(): void;
  /** Runs what is due by the clock, and settles when that is done and the listeners have heard every event. */
  catchUp(): Promise<void>;
  stop(): Promise<unknown>;
}

const NEW_BRANDS_MS = 5_000;
const RETRY_MS = 60_000;

export function createBackground(server: Server, timer: Timer, progressStore: Store): Background {
  const listeners = new Listeners(server, progressStore);
  const jobsOf = prepareJobs(server, progressStore);
  const met = new Set<string>();

  const meetBrands = (): void => {
    for (const workspace_id of server.brands.ids().filter((id) => !met.has(id))) {
      met.add(workspace_id);
      const wanting = server.features.filter((feature) => feature.isWantedAtStart !== undefined);
      const installs = wanting.map((feature) => installIfWanted(server, workspace_id, feature));
      for (const work of [...installs, ...jobsOf(workspace_id)]) timer.add(work);
    }
  };

  return {
    start() {
      meetBrands();
      timer.add({ name: "looking for new brands", everyMs: NEW_BRANDS_MS, run: meetBrands });
      timer.add({ name: "waking listeners", everyMs: RETRY_MS, run: () => listeners.retry() });
      listeners.start();
      timer.start();
    },
    async catchUp() {
      meetBrands();
      await timer.runDue();
      await listeners.idle();
    },
    stop: () => Promise.all([timer.stop(), listeners.stop()]),
  };
}

/** Asks once. But no request may ever come to repeat an install that failed, so the timer does. */
function installIfWanted(server: Server, workspace_id: string, feature: Feature): TimedWork {
  let isSettled = false;
  return {
    name: `installing ${feature.name} of ${workspace_id}`,
    everyMs: RETRY_MS,
    async run() {
      if (isSettled) return;
      const brand = server.brands.forWorkspace(workspace_id);
      if (feature.isWantedAtStart?.(brand)) await brand.use(feature);
      isSettled = true;
    },
  };
}
