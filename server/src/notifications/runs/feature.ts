import type { Matter } from "@plenvaro/work";
import type { Brand } from "../../assembly/brand.ts";
import { defineFeature, type Feature } from "../../assembly/feature.ts";
import type { AnnounceRunEnd } from "./run-notices.ts";

/** For a later feature to fill in its `start`. */
export interface RunNoticeSlots {
  /** Whether a run of this matter that went well is no news, as for an automation that reports by itself. */
  isQuiet?: (brand: Brand, matter: Matter) => boolean;
}

/** Tells a person that a run of theirs has ended. It is apart from the bell, which has to come before `runs`. */
export const runNotices: Feature<AnnounceRunEnd, RunNoticeSlots> = defineFeature<AnnounceRunEnd, RunNoticeSlots>({
  name: "run-notices",
  start: () => ({}),
  install: async (brand): Promise<AnnounceRunEnd> =>
    (await import("./run-notices.ts")).createRunNotices(brand, brand.server.shared(runNotices)),
  listeners: {
    "run.completed": (announce, event) => announce("completed", event),
    "run.cancelled": (announce, event) => announce("stopped", event),
    "run.failed": (announce, event) => announce("failed", event),
  },
});
