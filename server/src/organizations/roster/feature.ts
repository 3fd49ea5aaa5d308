import { defineFeature, type Feature } from "../../assembly/feature.ts";
import type { RosterCloud } from "./roster-sync.ts";

/** For the feature that talks to the cloud to fill in its `start`. Without it no roster leaves the server. */
export interface RosterSlot {
  cloud?: RosterCloud;
}

/** Keeps the cloud's copy of who holds which position up to date, for each brand that is linked. */
export const roster: Feature<undefined, RosterSlot> = defineFeature<undefined, RosterSlot>({
  name: "roster",
  start(server) {
    const slot: RosterSlot = {};
    server.onListening(() => {
      const { cloud } = slot;
      if (!cloud) return;
      let starting: Promise<{ stop(): Promise<unknown> } | void> | undefined;
      const begin = (): void => {
        starting ??= import("./roster-sync.ts")
          .then(({ startRosterSync }) => startRosterSync(server, cloud))
          .catch((error: unknown) => server.report("starting the roster sync", error));
      };
      // A server without a link never loads the sync.
      if (server.brands.ids().some((id) => cloud.linked(id))) begin();
      const unsubscribe = server.eventLog.onAppend(({ type }) => {
        if (type === "cloud.account_linked") begin();
      });
      server.onStop(async () => {
        unsubscribe();
        await (await starting)?.stop();
      });
    });
    return slot;
  },
});
