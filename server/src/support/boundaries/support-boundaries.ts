import { type ApprovalItem, type DecisionInput, isOpenApproval, MANDATE_DECIDER } from "@plenvaro/contracts";
import type { PromptSection, StageIntent, ToolResult } from "@plenvaro/contracts/runs";
import type { RoleDefinition } from "@plenvaro/roles";
import {
  type AnsweredPolicy,
  answerBoundary,
  answeredBoundariesBlock,
  gateChange,
  MAX_CUSTOM_ANSWER_CHARS,
  policyQuestionRequest,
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

  async function ask(boundary: SupportBoundary, trigger: QuestionTrigger): Promise<ApprovalItem | undefined> {
    if (answered().some(({ boundary_id }) => boundary_id === boundary.id)) return undefined;
    const request = policyQuestionRequest(boundary, { workspace_id: brand.id, ...trigger });
    const { dedupe_key } = request;
    const [open] = brand.cards.list({ kind: request.kind, dedupe_key, state: LIVE_STATES });
    if (open) return open;
    const { work: matters } = await brand.use(work);
    const matter = trigger.conversation_id === undefined ? undefined : matters.getMatter(trigger.conversation_id);
    const card = await brand.cards.propose(questionCard(request, { run_id: trigger.run_id, matter_id: matter?.id }));
    if (matter && isOpenApproval(card)) {
      const actor = { kind: "system", id: "support" } as const;
      matters.appendEvent(matter.id, { kind: "card", text: card.title, actor, approval_item_id: card.id });
    }
    return card;
  }

  function askInTurn(boundary: SupportBoundary, trigger: QuestionTrigger): Promise<ApprovalItem | undefined> {
    const asked = latest.then(() => ask(boundary, trigger));
    // Whoever asked hears of a failure.
    latest = asked.catch(() => undefined);
    return asked;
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

    problemWith(card, input) {
      const check = validateBoundaryAnswer(boundaryAskedIn(card) ?? "", answerIn(input));
      if (check.ok || check.code === "unknown_boundary") return undefined;
      return check.code === "unknown_option"
        ? "这不是这张卡的选项"
        : `要选一个答案，或者自己写一句（最多 ${MAX_CUSTOM_ANSWER_CHARS} 字）。暂时不想定，可以先放着。`;
    },

    follow(card_id) {
      const card = brand.cards.get(card_id);
      const policy = card && policyFrom(card);
      if (!policy) return;
      const { policies } = file.read();
      const earlier = policies.find(({ boundary_id }) => boundary_id === policy.boundary_id);
      // An old decision may be heard again after a newer one.
      if (earlier && earlier.answered_at >= policy.answered_at) return;
      file.write({ version: 1, policies: [...policies.filter((one) => one !== earlier), policy] });
    },

    rules: createSupportRules(brand),

    sectionsFor({ skills }) {
      if (!skills.some(({ name }) => name === SUPPORT_SKILL)) return [];
      const text = answeredBoundariesBlock(answered());
      return text === undefined ? [] : [{ id: "support_boundaries", name: "业务边界", order: SECTION_ORDER, text }];
    },
  };
}

/** Only what a person decided: nothing that the mandate let pass, and no refusal. */
function policyFrom(card: ApprovalItem): AnsweredPolicy | undefined {
  const boundary_id = boundaryAskedIn(card);
  const { id: approval_item_id, decision } = card;
  if (boundary_id === undefined || !decision || decision.by === MANDATE_DECIDER) return undefined;
  const { by, at } = decision;
  return answerBoundary(boundary_id, answerIn(decision), { by, at, approval_item_id });
}
