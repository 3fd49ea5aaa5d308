/*
 * Keeps the merchant's answers in one JSON file and raises a card for a boundary that has none.
 * `ask` and `decide` take turns through one limiter, so a question can't be raised while an answer
 * from the settings is being stored. Answers from cards come in through `keepIfNewer`, outside
 * that queue, and are ordered by the time of the decision. Neither `ask` nor `decide` may call the
 * other from inside its turn, as it would wait for itself.
 */
import { type ApprovalItem, isOpenApproval } from "@plenvaro/contracts";
import {
  type AnsweredPolicy,
  answerBoundary,
  type BoundaryAnswer,
  MAX_CUSTOM_ANSWER_CHARS,
  policyQuestionRequest,
  type SupportBoundary,
  validateBoundaryAnswer,
} from "@plenvaro/support-core/packs";
import { ConcurrencyLimiter } from "@quorvane-ai/kiv-util-values";
import type { Brand } from "../../assembly/brand.ts";
import { organizations } from "../../organizations/feature.ts";
import { everyOwner } from "../../organizations/index.ts";
import { work } from "../../work/feature.ts";
import { ANSWERS } from "./answer-file.ts";
import { questionCard } from "./question-card.ts";

export interface QuestionTrigger {
  conversation_id?: string;
  run_id?: string;
  intent?: string;
}

/**
 * A card in any other state doesn't count as asked, so `ask` raises the question again as long as
 * no answer is kept.
 */
const LIVE_STATES = ["pending", "in_review", "deferred"] as const;

/** What the merchant has decided, one answer a boundary, and the cards that ask for the others. */
export function openMerchantDecisions(brand: Brand, fileName: string) {
  const file = brand.openJsonFile(fileName, ANSWERS);
  // So that two mails at once raise one card.
  const oneAtATime = new ConcurrencyLimiter(1);

  const answered = (): readonly AnsweredPolicy[] => file.read().policies;
  const answerTo = (id: string): AnsweredPolicy | undefined => answered().find(({ boundary_id }) => boundary_id === id);

  // Replaces by boundary: with answers to A and B, a new one to A leaves B, A. Nothing is awaited
  // between the read and the write, so a call from outside the limiter can't slip in and be lost.
  function keep(policy: AnsweredPolicy): void {
    const others = answered().filter(({ boundary_id }) => boundary_id !== policy.boundary_id);
    file.write({ version: 1, policies: [...others, policy] });
  }

  // The request is built without a trigger, so the lookup depends on a `dedupe_key` that doesn't
  // vary with conversation, run or intent. Otherwise each conversation would raise its own card.
  function liveQuestion(boundary: SupportBoundary): ApprovalItem | undefined {
    const { kind, dedupe_key } = policyQuestionRequest(boundary, { workspace_id: brand.id });
    return brand.cards.list({ kind, dedupe_key, state: LIVE_STATES })[0];
  }

  async function raiseQuestion(boundary: SupportBoundary, trigger: QuestionTrigger): Promise<ApprovalItem> {
    const request = policyQuestionRequest(boundary, { workspace_id: brand.id, ...trigger });
    const { work: matters } = await brand.use(work);
    // The question is raised even without a conversation, or with one that isn't found. It then
    // has no matter to be shown in.
    const matter = trigger.conversation_id === undefined ? undefined : matters.getMatter(trigger.conversation_id);
    const owners = everyOwner(brand.server.shared(organizations).chartOf(brand.id));
    const { run_id } = trigger;
    const card = await brand.cards.propose(questionCard(request, { owners, run_id, matter_id: matter?.id }));
    // A card that is no longer open after `propose` gets no line in the conversation, since nobody
    // could answer it there.
    if (matter && isOpenApproval(card)) {
      const actor = { kind: "system", id: "support" } as const;
      matters.appendEvent(matter.id, { kind: "card", text: card.title, actor, approval_item_id: card.id });
    }
    return card;
  }

  return {
    answered,

    /** Nothing where the merchant has answered already. */
    ask: (boundary: SupportBoundary, trigger: QuestionTrigger): Promise<ApprovalItem | undefined> =>
      oneAtATime.run(async () =>
        answerTo(boundary.id) ? undefined : (liveQuestion(boundary) ?? (await raiseQuestion(boundary, trigger))),
      ),

    /** An answer from a card. Its decision may be heard again after a newer one. */
    keepIfNewer(policy: AnsweredPolicy): void {
      const earlier = answerTo(policy.boundary_id);
      // A decision made at 09:00 and heard again after one of 10:00 is dropped, because 10:00
      // isn't earlier than 09:00. The same decision heard twice has equal times and is dropped
      // too. The comparison is between strings, so all times must share one sortable format.
      if (!earlier || earlier.answered_at < policy.answered_at) keep(policy);
    },

    /** The owner decides without being asked, or decides anew. That answers an open question too. */
    decide: (boundary: SupportBoundary, answer: BoundaryAnswer, by: string): Promise<void> =>
      oneAtATime.run(async () => {
        const policy = answerBoundary(boundary.id, answer, { by, at: brand.clock.now(), source: "settings" });
        // Without a policy nothing changes: no write, no event, and the open question stays.
        if (!policy) return;
        keep(policy);
        brand.events.append({
          type: "support.boundary_answered",
          actor: { kind: "person", id: by },
          subject: { type: "support_boundary", id: boundary.id },
          payload: { option_id: policy.option_id ?? null },
        });
        // Comes last on purpose: if the withdrawal fails, the caller sees the error but the answer
        // is already in force.
        const question = liveQuestion(boundary);
        if (question && isOpenApproval(question)) await brand.cards.withdraw(question.id, by);
      }),
  };
}

export type MerchantDecisions = ReturnType<typeof openMerchantDecisions>;

/** Why it is no answer, for whoever gave it. */
export function problemWithAnswer(boundary_id: string, answer: BoundaryAnswer): string | undefined {
  const check = validateBoundaryAnswer(boundary_id, answer);
  // An unknown boundary is not the fault of the answer, so it counts as no problem here. The port
  // has looked the boundary up before it asks.
  if (check.ok || check.code === "unknown_boundary") return undefined;
  return check.code === "unknown_option"
    ? "这不是这条边界的选项"
    : `要选一个答案，或者自己写一句（最多 ${MAX_CUSTOM_ANSWER_CHARS} 字）。暂时不想定，可以先放着。`;
}
