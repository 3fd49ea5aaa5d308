import type { Store } from "@plenvaro/core";
import type { Chore, Chores } from "./chores.ts";
import type { Feature } from "../feature.ts";
import { Listeners } from "./listeners.ts";
import type { Server } from "../server.ts";

/** All that runs without a request. */
export interface Background {
  start(): void;
  /** Runs what is due by the clock, and settles when that is done and the listeners have heard every event. */
  catchUp(beats: readonly (() => Promise<unknown>)[]): Promise<void>;
  stop(): Promise<unknown>;
}

const NEW_BRANDS_MS = 5_000;
const RETRY_MS = 60_000;

export function createBackground(server: Server, chores: Chores, progressStore: Store): Background {
  const listeners = new Listeners(server, progressStore);
  const met = new Set<string>();

  const meetBrands = (): void => {
    for (const workspace_id of server.brands.ids().filter((id) => !met.has(id))) {
      met.add(workspace_id);
      const wanting = server.features.filter((feature) => feature.isWantedAtStart !== undefined);
      for (const feature of wanting) chores.add(installIfWanted(server, workspace_id, feature));
    }
  };

  return {
    start() {
      meetBrands();
      chores.add({ name: "looking for new brands", everyMs: NEW_BRANDS_MS, run: meetBrands });
      chores.add({ name: "waking listeners", everyMs: RETRY_MS, run: () => listeners.retry() });
      listeners.start();
      chores.start();
    },
    async catchUp(beats) {
      meetBrands();
      await Promise.all([chores.runDue(), ...beats.map((beat) => beat())]);
      await listeners.idle();
    },
    stop: () => Promise.all([chores.stop(), listeners.stop()]),
  };
}

/** Asks once. But no request may ever come to repeat an install that failed, so a chore does. */
function installIfWanted(server: Server, workspace_id: string, feature: Feature): Chore {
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
