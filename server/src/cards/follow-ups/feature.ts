import { defineFeature, type Feature } from "../../assembly/feature.ts";
import type { FollowUps } from "./follow-ups.ts";

/** What a decision brings about in a person's own work: a todo for a notice that they took on, and their day's plan. */
export const cardFollowUps: Feature<FollowUps> = defineFeature<FollowUps>({
  name: "card-follow-ups",
  install: async (brand) => (await import("./follow-ups.ts")).createFollowUps(brand),
  listeners: { "approval.decided": (module, { subject }) => subject && module.onDecided(subject.id) },
});
