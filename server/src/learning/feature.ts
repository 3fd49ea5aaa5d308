/*
 * Connects learning to the rest of the server. On start it fills slots of the jobs, work, inbox,
 * people and memory features and wraps the bus of the cards; run ends, approval events, erasure
 * and routes reach it through the feature definition. Handlers look up a brand's learning module
 * when they are called, not at start. The module's code is imported on install, and the static
 * import above is for its type only.
 */
import type { Route } from "@plenvaro/api";
import type { MemoryDistiller } from "@plenvaro/knowledge";
import { LEARNING_FILE, LEARNING_MIGRATIONS } from "@plenvaro/learning/migrations";
import type { Brand } from "../assembly/brand.ts";
import { defineFeature, type Feature, type Listener } from "../assembly/feature.ts";
import { cards } from "../cards/feature.ts";
import { jobs } from "../jobs/feature.ts";
import { inbox } from "../mail/inbox/feature.ts";
import { memory } from "../memory/feature.ts";
import { people } from "../organizations/people/feature.ts";
import { work } from "../work/feature.ts";
import type { Learning } from "./learning.ts";
import { guardingLearningCards } from "./learning-bus.ts";

/**
 * An event without a subject is ignored. Every approval event goes the same way with the id alone,
 * so `followCard` isn't told which event it was.
 */
const followCard: Listener<Learning> = (module, { subject }) => subject && module.followCard(subject.id);

/** What agents learn from being corrected. It changes a skill only once a person has agreed on a card. */
export const learning: Feature<Learning> = defineFeature<Learning>({
  name: "learning",
  files: { [LEARNING_FILE]: { of: "brand", migrations: LEARNING_MIGRATIONS } },
  start(server): undefined {
    // Used by callers that hold only a workspace id. It refers to the constant being defined here,
    // which works because it runs only after the definition is complete.
    const learningOf = (workspace_id: string) => server.brands.forWorkspace(workspace_id).use(learning);
    // The guard gets the lookup rather than a module, since no brand has been chosen at this
    // point.
    server.shared(cards).wrapBus((bus) => guardingLearningCards(bus, server, learningOf));
    server.shared(jobs).learning = async (brand, now) => (await brand.use(learning)).runDaily(now);
    server.shared(jobs).skills = async (brand, now) => (await brand.use(learning)).proposeWeeklyPromotions(now);
    server.shared(work).lessons = async (brand, actor, period) =>
      (await brand.use(learning)).desk.forReview(actor, period);
    server.shared(inbox).onCorrection = async (brand, correction) =>
      (await brand.use(learning)).observer.onTriageCorrected(correction);
    server.shared(people).settleLessons = async ({ workspace_id, person_id }, choice) =>
      (await learningOf(workspace_id)).settleLeaver(person_id, choice);
    server.shared(memory).distiller = distillerOf;
  },
  install: async (brand) => (await import("./learning.ts")).createLearningAssembly(brand),
  runs: { afterRun: ({ observer }, end) => observer.onRunCompleted(end) },
  listeners: {
    "approval.decided": followCard,
    "approval.reason_added": followCard,
    "approval.reopened": followCard,
    "approval.expired": followCard,
    "approval.withdrawn": followCard,
  },
  // Erasing a subject has to reach what was learned about them too.
  erase: (module, { subject }) => module.forget(subject),
  assistant: { distill: distillerOf },
  paths: ["/v1/lessons"],
  async routes(moduleOf): Promise<Route[]> {
    const { lessonRoutes } = await import("@plenvaro/api/routes/lessons");
    return lessonRoutes(async (actor) => (await moduleOf(actor)).desk);
  },
});

/**
 * Returns a function at once and resolves the module with each request, so a distiller can be
 * handed out before learning is installed for the brand. A hoisted declaration, as the feature
 * above refers to it.
 */
function distillerOf(brand: Brand): MemoryDistiller {
  return async (request) => (await brand.use(learning)).distill(request);
}
