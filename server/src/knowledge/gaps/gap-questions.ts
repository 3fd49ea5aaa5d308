import type { AsksPort } from "@plenvaro/api/routes/knowledge/asks";
import { isApprovedApproval } from "@plenvaro/contracts";
import { recordOf, textOf } from "@plenvaro/contracts/lenient";
import type { KnowledgeGap } from "@plenvaro/knowledge";
import type { Brand } from "../../assembly/brand.ts";
import { actingFor, LIVE_CARD_STATES } from "../../cards/index.ts";
import { models } from "../../models/feature.ts";
import { knowledge as knowledgeFeature } from "../feature.ts";
import { type AnswerGap, createAnswering } from "./answering.ts";
import { createAskDesk } from "./ask-desk.ts";
import { createGapAsker } from "./asker.ts";
import { createGapExpectation, type GapExpectation } from "./expectation.ts";
import { gapAskStore } from "./gap-asks.ts";
import type { GapContext, GapSlots } from "./gap-context.ts";
import { createDraftNeeds, type DraftNeeds } from "./needs/draft-needs.ts";
import { captureReply, collectSheetAnswers, type FeishuMessage } from "./replies.ts";
import { createGapTools, type GapTools } from "./tools.ts";

/** What `brand.use(gapQuestions)` gives. */
export interface GapQuestions {
  needs: DraftNeeds;
  answer: AnswerGap;
  tools: GapTools;
  desk: AsksPort;
  expectation: GapExpectation;
  /** For every incoming Feishu message, before anything else reads it. */
  captureReply(message: FeishuMessage): ReturnType<typeof captureReply>;
  /** Asks the new questions, reads the answers in sheets, and takes up the redrafts that a stop cut off. */
  pass(signal: AbortSignal): Promise<{ work_done: number }>;
  /** For a decided question card: its answers are given, or its questions declined. */
  followDecision(card_id: string): Promise<void>;
}

export async function createGapQuestions(brand: Brand, slots: GapSlots): Promise<GapQuestions> {
  const knowledge = await brand.use(knowledgeFeature);
  const { intake } = knowledge;
  const context: GapContext = {
    brand,
    knowledge,
    slots,
    models: await brand.use(models),
    asks: gapAskStore(knowledge),
  };
  const needs = createDraftNeeds(brand, knowledge);
  const asker = createGapAsker(context);
  const answering = createAnswering(context, needs);

  /** It reaches the waiting drafts at once, since a person decides those anyway. */
  const answer: AnswerGap = async (gap_id, text, origin) => {
    const answered = await answering.record(gap_id, text, origin);
    // The answer stands whatever becomes of the drafts, and the pass takes up those that are left.
    await needs.fill().catch((error: unknown) => brand.server.report("redrafting after an answer", error));
    return answered;
  };

  function dropGoneWaiters({ id, waiting = [] }: KnowledgeGap): void {
    for (const { thread_id, card_id = "" } of waiting.filter(({ channel }) => channel === "draft")) {
      const state = brand.cards.get(card_id)?.state;
      if (!state || state === "applied" || !LIVE_CARD_STATES.has(state)) intake.removeGapWaiter(id, thread_id);
    }
  }

  return {
    needs,
    answer,
    tools: createGapTools(context, asker),
    desk: createAskDesk(context, asker),
    expectation: createGapExpectation(context),
    captureReply: (message) => captureReply(asker.open(), answer, message),

    async pass(signal) {
      for (const gap of intake.gaps({ status: "open" })) {
        signal.throwIfAborted();
        answering.recover(gap);
        dropGoneWaiters(gap);
        await asker.take(gap);
      }
      const work_done = await collectSheetAnswers(context, asker.open(), answer);
      await needs.fill();
      return { work_done };
    },

    async followDecision(card_id) {
      const ask = needs.askOfCard(card_id);
      const card = ask && brand.cards.get(card_id);
      if (!ask || !card?.decision) return;
      if (card.state === "rejected") return needs.decline(card_id);
      const { by, edited_payload } = card.decision;
      if (!isApprovedApproval(card) && card.state !== "applied") return;
      const actor = actingFor(brand, by, ask.role_id) ?? { workspace_id: brand.id, person_id: by };
      const answers = recordOf(recordOf(edited_payload).answers);
      for (const { key } of ask.fields) {
        const [gap, text] = [intake.getGap(ask.gaps[key] ?? ""), textOf(answers[key]).trim()];
        if (gap?.status !== "open" || text === "") continue;
        // One that is refused stays open, and comes back on the next card.
        await answering
          .record(gap.id, text, { actor })
          .catch((error: unknown) => brand.server.report("taking an answer from a question card", error));
      }
      await needs.askAgain(card_id);
    },
  };
}
