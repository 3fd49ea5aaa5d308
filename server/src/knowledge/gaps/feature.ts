/*
 * Connects gap questions to the server. Tools, routes, the recurring job and the approval listener
 * all lead to the brand's module, which `install` builds from the slots that `start` returned.
 */
import type { Route } from "@plenvaro/api";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { defineFeature, type Feature } from "../../assembly/feature.ts";
import { knowledge } from "../feature.ts";
import type { GapSlots } from "./gap-context.ts";
import type { GapQuestions } from "./gap-questions.ts";
import { TOOL_OFFERS } from "./tool-offers.ts";

/** Turns what the brand doesn't know into questions to people, and takes their answers to the drafts that wait. */
export const gapQuestions: Feature<GapQuestions, GapSlots> = defineFeature({
  name: "gap-questions",
  start(server): GapSlots {
    // Answers given through the knowledge feature take this module's path too, so they also reach
    // the waiting drafts. The module is looked up inside the call because `start` has no brand
    // yet.
    server.shared(knowledge).answerGap = async (brand, actor, gap, answer) =>
      (await brand.use(gapQuestions)).answer(gap.id, answer, { actor });
    // Starts empty for other features to fill. A slot left empty falls back to `NO_FEISHU`,
    // `NO_SHEETS` or an empty waiting note.
    return {};
  },
  async install(brand): Promise<GapQuestions> {
    return (await import("./gap-questions.ts")).createGapQuestions(brand, brand.server.shared(gapQuestions));
  },
  paths: ["/v1/knowledge/asks", "/v1/knowledge/ask-routes"],
  async routes(moduleOf): Promise<Route[]> {
    const { askRoutes } = await import("@plenvaro/api/routes/knowledge/asks");
    return askRoutes(async (actor) => (await moduleOf(actor)).desk);
  },
  tools: {
    note_knowledge_gap: ({ tools }, call) => tools.noteGap(call),
    ask_route_try: ({ tools }, call) => tools.tryRoute(call),
    ask_route_save: ({ tools }, call) => tools.saveRoute(call),
  },
  offers: TOOL_OFFERS,
  jobs: {
    "gap-pass": {
      everyMs: 10 * MINUTE_MS,
      title: "把知识库答不上的问题问出去",
      // `pass` checks the signal before each open gap, so a stop takes effect between gaps.
      run: (module, signal) => module.pass(signal),
    },
  },
  listeners: { "approval.decided": (module, { subject }) => subject && module.followDecision(subject.id) },
});
