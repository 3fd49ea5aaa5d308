import type { Route } from "@plenvaro/api";
import type { WriteReviewPort } from "@plenvaro/api/routes/workstation/write-review";
import { defineFeature, type Feature } from "../../assembly/feature.ts";

export const WRITE_REVIEW_FILE = "write-review.json";

/** The positions for which the scripted browser only fills a post in, and a person presses send. */
export const writeReview: Feature<WriteReviewPort> = defineFeature<WriteReviewPort>({
  name: "write-review",
  files: { [WRITE_REVIEW_FILE]: { of: "brand" } },
  install: async (brand) => (await import("./write-review.ts")).createWriteReviewSettings(brand),
  paths: ["/v1/write-review"],
  routes: async (settingsOf): Promise<Route[]> =>
    (await import("@plenvaro/api/routes/workstation/write-review")).writeReviewRoutes(settingsOf),
});
