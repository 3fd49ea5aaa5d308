import type { SupportBoundariesPort } from "@plenvaro/api/routes/support/boundaries";
import { type ApprovalItem, type DecisionInput, isOpenApproval, MANDATE_DECIDER } from "@plenvaro/contracts";
import type { PromptSection, StageIntent, ToolResult } from "@plenvaro/contracts/runs";
import type { RoleDefinition } from "@plenvaro/roles";
import {
  type AnsweredPolicy,
  answerBoundary,
  answeredBoundariesBlock,
  type BoundaryAnswer,
  gateChange,
  MAX_CUSTOM_ANSWER_CHARS,
  policyQuestionRequest,
  SUPPORT_BOUNDARIES,
  type SupportBoundary,
  validateBoundaryAnswer,
} from "@plenvaro/support-core/packs";
import type { Brand } from "../../assembly/brand.ts";
import type { SupportRules } from "../../runs/request/support-rules.ts";
import { inboundTextsOf } from "../../runs/index.ts";
import { work } from "../../work/feature.ts";
import { verticalOf } from "../judgment/vertical.ts";
import type { BoundaryDesk } from "../slots.ts";
import { ANSWERS } from "./answer-file.ts";
import { createBoundariesPort } from "./boundaries-port.ts";
import { answerIn, boundaryAskedIn, questionCard } from "./question-card.ts";
import { createSupportRules, SUPPORT_SKILL } from "./support-rules.ts";

export interface SupportBoundaries extends BoundaryDesk {
  /** Nothing where the merchant has answered already. */
  ask(boundary: SupportBoundary, trigger: QuestionTrigger): Promise<ApprovalItem | undefined>;
  /** Holds a change back while a decision that it rests on is open, and asks for that. */
  guardChange(change: StageIntent): Promise<ToolResult | undefined>;
  /** Why a decision on a question card is no answer. */
  problemWith(card: ApprovalItem, input: DecisionInput): string | undefined;
  /** Keeps the answer on a decided card. Done again, it changes nothing. */
  follow(card_id: string): void;
  rules: SupportRules;
  sectionsFor(role: RoleDefinition): PromptSection[];
  port: SupportBoundariesPort;
}

export interface QuestionTrigger {
  conversation_id?: string;
  run_id?: string;
  intent?: string;
}

const SECTION_ORDER = 41;
const LIVE_STATES = ["pending", "in_review", "deferred"] as const;

export function createSupportBoundaries(brand: Brand, fileName: string): SupportBoundaries {
  const file = brand.openJsonFile(fileName, ANSWERS);
  const answered = (): readonly AnsweredPolicy[] => file.read().policies;
  // One at a time, so that two mails at once raise one card.
  let latest: Promise<unknown> = Promise.resolve();

  const keep = (policy: AnsweredPolicy): void => {
    const others = answered().filter(({ boundary_id }) => boundary_id !== policy.boundary_id);
    file.write({ version: 1, policies: [...others, policy] });
  };
  const openQuestion = (boundary: SupportBoundary): ApprovalItem | undefined => {
    const { kind, dedupe_key } = policyQuestionRequest(boundary, { workspace_id: brand.id });
    return brand.cards.list({ kind, dedupe_key, state: LIVE_STATES })[0];
  };

  async function ask(boundary: SupportBoundary, trigger: QuestionTrigger): Promise<ApprovalItem | undefined> {
    if (answered().some(({ boundary_id }) => boundary_id === boundary.id)) return undefined;
    const open = openQuestion(boundary);
    if (open) return open;
    const request = policyQuestionRequest(boundary, { workspace_id: brand.id, ...trigger });
    const { work: matters } = await brand.use(work);
    const matter = trigger.conversation_id === undefined ? undefined : matters.getMatter(trigger.conversation_id);
    const card = await brand.cards.propose(questionCard(request, { run_id: trigger.run_id, matter_id: matter?.id }));
    if (matter && isOpenApproval(card)) {
      const actor = { kind: "system", id: "support" } as const;
      matters.appendEvent(matter.id, { kind: "card", text: card.title, actor, approval_item_id: card.id });
    }
    return card;
  }

  function inTurn<Result>(step: () => Promise<Result>): Promise<Result> {
    const done = latest.then(step);
    // Whoever wanted it hears of a failure.
    latest = done.catch(() => undefined);
    return done;
  }
  const askInTurn = (boundary: SupportBoundary, trigger: QuestionTrigger) => inTurn(() => ask(boundary, trigger));

  /** The owner decides without being asked, or decides anew. An open question is answered with that. */
  async function answerNow(boundary_id: string, answer: BoundaryAnswer, by: string): Promise<void> {
    const policy = answerBoundary(boundary_id, answer, { by, at: brand.clock.now(), source: "settings" });
    const boundary = SUPPORT_BOUNDARIES.find(({ id }) => id === boundary_id);
    if (!policy || !boundary) return;
    keep(policy);
    brand.events.append({
      type: "support.boundary_answered",
      actor: { kind: "person", id: by },
      subject: { type: "support_boundary", id: boundary_id },
      payload: { option_id: policy.option_id ?? null },
    });
    const question = openQuestion(boundary);
    if (question && isOpenApproval(question)) await brand.cards.withdraw(question.id, by);
  }

  return {
    answered,
    ask: askInTurn,

    async guardChange({ kind, request }) {
      const text = inboundTextsOf(request).join("\n");
      const { missing } = gateChange({ change_kind: kind, policies: answered(), text, vertical: verticalOf(brand) });
      if (missing.length === 0) return undefined;
      const { id: run_id, matter_id: conversation_id } = request;
      for (const boundary of missing) {
        await askInTurn(boundary, { run_id, ...(conversation_id !== undefined && { conversation_id }) });
      }
      const labels = missing.map(({ label }) => `「${label}」`).join("、");
      return {
        status: "blocked",
        reason: `policy_unanswered：${labels}还没有商户的答案，这笔改动没有提上去，没有出卡。问题已经在卡上问商户了。`,
        next: "告诉用户在等哪条业务边界的答案，答过以后再提。给客户的回信里不要许诺这件事。",
      };
    },

    problemWith: (card, input) => problemWith(boundaryAskedIn(card) ?? "", answerIn(input)),

    follow(card_id) {
      const card = brand.cards.get(card_id);
      const policy = card && policyFrom(card);
      if (!policy) return;
      const earlier = answered().find(({ boundary_id }) => boundary_id === policy.boundary_id);
      // An old decision may be heard again after a newer one.
      if (!earlier || earlier.answered_at < policy.answered_at) keep(policy);
    },

    rules: createSupportRules(brand),

    sectionsFor({ skills }) {
      if (!skills.some(({ name }) => name === SUPPORT_SKILL)) return [];
      const text = answeredBoundariesBlock(answered());
      return text === undefined ? [] : [{ id: "support_boundaries", name: "业务边界", order: SECTION_ORDER, text }];
    },

    port: createBoundariesPort(brand, {
      answered,
      problemWith,
      answerNow: (...answer) => inTurn(() => answerNow(...answer)),
    }),
  };
}

function problemWith(boundary_id: string, answer: BoundaryAnswer): string | undefined {
  const check = validateBoundaryAnswer(boundary_id, answer);
  if (check.ok || check.code === "unknown_boundary") return undefined;
  return check.code === "unknown_option"
    ? "这不是这条边界的选项"
    : `要选一个答案，或者自己写一句（最多 ${MAX_CUSTOM_ANSWER_CHARS} 字）。暂时不想定，可以先放着。`;
}

/** Only what a person decided: nothing that the mandate let pass, and no refusal. */
function policyFrom(card: ApprovalItem): AnsweredPolicy | undefined {
  const boundary_id = boundaryAskedIn(card);
  const { id: approval_item_id, decision } = card;
  if (boundary_id === undefined || !decision || decision.by === MANDATE_DECIDER) return undefined;
  const { by, at } = decision;
  return answerBoundary(boundary_id, answerIn(decision), { by, at, approval_item_id });
}
