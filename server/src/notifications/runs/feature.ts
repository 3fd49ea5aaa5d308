import { defineFeature, type Feature } from "../../assembly/feature.ts";
import type { AnnounceRunEnd } from "./run-notices.ts";

/** Tells a person that a run of theirs has ended. It is apart from the bell, which has to come before `runs`. */
export const runNotices: Feature<AnnounceRunEnd> = defineFeature<AnnounceRunEnd>({
  name: "run-notices",
  install: async (brand): Promise<AnnounceRunEnd> => (await import("./run-notices.ts")).createRunNotices(brand),
  listeners: {
    "run.completed": (announce, event) => announce("completed", event),
    "run.cancelled": (announce, event) => announce("stopped", event),
    "run.failed": (announce, event) => announce("failed", event),
  },
});
