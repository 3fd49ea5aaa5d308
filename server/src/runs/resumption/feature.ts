import { defineFeature, type Feature } from "../../assembly/feature.ts";
import type { Resumption } from "./resumption.ts";

/** For a tool that has to wait for the server's owner: its card, and the run that goes on once that is approved. */
export const resumption: Feature<Resumption> = defineFeature<Resumption>({
  name: "resumption",
  install: async (brand) => new (await import("./resumption.ts")).Resumption(brand),
  runs: {
    context: (module, run) => module.handOver(run),
    afterRun: (module, end) => module.afterRun(end),
  },
});
