import { defineFeature, type Feature } from "../../assembly/feature.ts";
import { upkeep } from "../../upkeep/feature.ts";
import { schedule } from "../feature.ts";

/** Shows the scheduled tasks to the pause around an update, and holds them for as long as that lasts. */
export const scheduleInUpdates: Feature<undefined, undefined> = defineFeature({
  name: "schedule-in-updates",
  start(server) {
    const scheduling = server.shared(schedule);
    const load = async () => (await import("./scheduled-work.ts")).scheduledWork(server, await scheduling.open());
    let isHeld = false;
    scheduling.holds.push(() => isHeld);
    server.shared(upkeep).schedule = {
      hold: (on) => void (isHeld = on),
      tasks: async () => (await load()).tasks(),
      catchUp: async (pause) => (await load()).catchUp(pause),
    };
    return undefined;
  },
});
