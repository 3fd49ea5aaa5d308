import { defineFeature } from "../../src/assembly/feature.ts";

/** Kills the server as soon as the start of a scheduled run is in the log, before its fire is recorded. */
export const dying = defineFeature({
  name: "dying",
  start(server) {
    server.eventLog.onAppend(({ type, payload }) => {
      if (type === "run.started" && JSON.stringify(payload).includes('"fire"')) process.kill(process.pid, "SIGKILL");
    });
    return undefined;
  },
});
