import { defineFeature } from "../../src/assembly/feature.ts";

/** Kills the server as soon as an event of the type `DIE_AT` is in the log. */
export const dying = defineFeature({
  name: "dying",
  start(server) {
    server.eventLog.onAppend(({ type }) => {
      if (type === server.env.DIE_AT) process.kill(process.pid, "SIGKILL");
    });
    return undefined;
  },
});
