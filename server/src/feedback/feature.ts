import type { Route } from "@plenvaro/api";
import type { FeedbackPort } from "@plenvaro/api/routes/upkeep/feedback";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { createErrorRing, tapStderr, type ErrorRing } from "./error-ring.ts";

/** The owner's setup code and an entry link are printed to be used, and no scrubber knows them. */
const LETS_SOMEBODY_IN = /设置码|进门链接|plenvaro-enter=/;

/** Feedback to the maker, the latest error lines that may go with it, and the errors that the workstation reports. */
export const feedback: Feature<FeedbackPort, ErrorRing> = defineFeature<FeedbackPort, ErrorRing>({
  name: "feedback",
  start(server) {
    const errors = createErrorRing();
    server.onClose(tapStderr(errors, process.stderr, (line) => LETS_SOMEBODY_IN.test(line)));
    return errors;
  },
  install: async (brand) => (await import("./feedback.ts")).createFeedback(brand, brand.server.shared(feedback)),
  paths: ["/v1/feedback", "/v1/client-errors"],
  async routes(portOf): Promise<Route[]> {
    const { feedbackRoutes } = await import("@plenvaro/api/routes/upkeep/feedback");
    return feedbackRoutes(portOf);
  },
});
