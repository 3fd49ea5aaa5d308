import type { Route } from "@plenvaro/api";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { PAUSE_FILE, PAUSE_FORM } from "./pause-record.ts";
import type { ScheduledWork } from "./scheduled-work.ts";

/** For a later feature to fill in its `start`. */
export interface UpkeepSlots {
  schedule?: ScheduledWork;
}

/** The pause around an update: what is busy, stopping it at a safe point, and taking it up again afterwards. */
export const upkeep: Feature<undefined, UpkeepSlots> = defineFeature<undefined, UpkeepSlots>({
  name: "upkeep",
  // A copy that was restored elsewhere must not resume the runs of this machine a second time.
  files: { [PAUSE_FILE]: { of: "machine" } },
  async start(server) {
    const slots: UpkeepSlots = {};
    if (server.openJsonFile(PAUSE_FILE, PAUSE_FORM).read()) (await import("./pause.ts")).resumeAtStart(server, slots);
    return slots;
  },
  paths: ["/v1/update"],
  async routes(_moduleOf, server): Promise<Route[]> {
    const { updatePauseRoutes } = await import("@plenvaro/api/routes/upkeep/update-pause");
    return updatePauseRoutes((await import("./pause.ts")).updatePauseOf(server, server.shared(upkeep)));
  },
});
