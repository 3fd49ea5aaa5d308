import { defineFeature, type Feature } from "../../assembly/feature.ts";
import { mail } from "../../mail/feature.ts";

/** Tells the mail that Amazon relays from ordinary mail, and what only poses as Amazon's. */
export const amazonMail: Feature = defineFeature({
  name: "amazon-mail",
  start(server): undefined {
    server.shared(mail).classifySubChannel = async (hints, at) =>
      (await import("./sub-channel.ts")).classifyAmazonSubChannel(hints, at);
  },
});
