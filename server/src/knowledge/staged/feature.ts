/*
 * Registers the staged lessons as a feature, loading their implementation only on install. The
 * cards feature gets them through async wrappers, so an error thrown by the synchronous methods
 * reaches it as a rejected promise.
 */
import { defineFeature, type Feature } from "../../assembly/feature.ts";
import { knowledge } from "../feature.ts";
import type { StagedKnowledge } from "./staged-knowledge.ts";

/** Keeps what people teach while they have drafts rewritten. */
export const stagedKnowledge: Feature<StagedKnowledge> = defineFeature<StagedKnowledge>({
  name: "staged-knowledge",
  async install(brand) {
    const { createStagedKnowledge } = await import("./staged-knowledge.ts");
    return createStagedKnowledge(brand, await brand.use(knowledge));
  },
  cards: {
    stagedNotes: (staged) => ({
      record: async (note) => staged.record(note),
      settle: async (use) => staged.settle(use),
      forDraft: async (scope) => ({ promoted: staged.promotedRules(scope), staged: staged.forDraft(scope) }),
    }),
  },
});
