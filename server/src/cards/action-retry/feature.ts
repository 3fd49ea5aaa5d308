import { defineFeature, type Feature } from "../../assembly/feature.ts";
import type { ActionRetries } from "./retry-tracker.ts";

const RETRIES_FILE = "action-retries.json";

/**
 * Keeps a run from blindly repeating what has just failed in a web page. A feature that acts there tells it of each
 * attempt with `recordFailure` and `recordSuccess`.
 */
export const actionRetry: Feature<ActionRetries> = defineFeature<ActionRetries>({
  name: "action-retry",
  files: { [RETRIES_FILE]: { of: "brand", cloud: false } },
  install: async (brand) => (await import("./retry-tracker.ts")).createRetryTracker(brand, RETRIES_FILE),
  runs: { retryTracker: (module) => module },
});
