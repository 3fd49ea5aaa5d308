import { defineFeature } from "../../src/assembly/feature.ts";

/** Kills the server at the moment when the event named in `DIE_AT` is in the log. */
export const dying = defineFeature({
  name: "dying",
  start(server): undefined {
    server.eventLog.onAppend(({ type }) => {
      if (type === server.env.DIE_AT) process.kill(process.pid, "SIGKILL");
    });
  },
});
