import { defineFeature } from "../../src/assembly/feature.ts";

/** Kills the server at the hundredth event of the type that `DIE_AT` names. */
export const dying = defineFeature({
  name: "dying",
  start(server) {
    let seen = 0;
    server.eventLog.onAppend(({ type }) => {
      if (type === process.env.DIE_AT && ++seen === 100) process.kill(process.pid, "SIGKILL");
    });
    return undefined;
  },
});
