/*
 * Assembles what a brand's module does with boundaries: it holds back changes that rest on an open
 * decision, turns decided cards into stored policies and puts those policies into prompts. All of
 * it works on the one `decisions` object, so an answer from a card or from the settings counts at
 * the next read. A blocked change raises the question, the decided card comes back through
 * `follow`, and the same change can then pass.
 */
import type { SupportBoundariesPort } from "@plenvaro/api/routes/support/boundaries";
import { type ApprovalItem, type DecisionInput, MANDATE_DECIDER } from "@plenvaro/contracts";
import type { PromptSection, StageIntent, ToolResult } from "@plenvaro/contracts/runs";
import type { RoleDefinition } from "@plenvaro/roles";
import {
  type AnsweredPolicy,
  answerBoundary,
  answeredBoundariesBlock,
  gateChange,
  type SupportBoundary,
} from "@plenvaro/support-core/packs";
import type { Brand } from "../../assembly/brand.ts";
import type { SupportRules } from "../../runs/request/support-rules.ts";
import { inboundTextsOf } from "../../runs/index.ts";
import { verticalOf } from "../judgment/vertical.ts";
import type { BoundaryDesk } from "../slots.ts";
import { createBoundariesPort } from "./boundaries-port.ts";
import { openMerchantDecisions, problemWithAnswer, type QuestionTrigger } from "./merchant-decisions.ts";
import { answerIn, boundaryAskedIn } from "./question-card.ts";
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

const SECTION_ORDER = 41;

export function createSupportBoundaries(brand: Brand, fileName: string): SupportBoundaries {
  const decisions = openMerchantDecisions(brand, fileName);
  const { answered, ask } = decisions;
  return {
    answered,
    ask,

    async guardChange({ kind, request }) {
      const text = inboundTextsOf(request).join("\n");
      // The customer's texts go in along with the kind of change, so which boundaries are missing
      // can depend on what the mail says.
      const { missing } = gateChange({ change_kind: kind, policies: answered(), text, vertical: verticalOf(brand) });
      if (missing.length === 0) return undefined;
      const { id: run_id, matter_id: conversation_id } = request;
      // Asked one after another. A change tried again while the question is open gets the live
      // card back from `ask`, so it raises no second one. The change stays blocked in this call
      // even if an answer arrives meanwhile.
      for (const boundary of missing) {
        await ask(boundary, { run_id, ...(conversation_id !== undefined && { conversation_id }) });
      }
      const labels = missing.map(({ label }) => `「${label}」`).join("、");
      return {
        status: "blocked",
        reason: `policy_unanswered：${labels}还没有商户的答案，这笔改动没有提上去，没有出卡。问题已经在卡上问商户了。`,
        next: "告诉用户在等哪条业务边界的答案，答过以后再提。给客户的回信里不要许诺这件事。",
      };
    },

    // A card that asks about no boundary yields an empty id, and `problemWithAnswer` reports
    // nothing for a boundary it doesn't know.
    problemWith: (card, input) => problemWithAnswer(boundaryAskedIn(card) ?? "", answerIn(input)),

    // Safe to repeat because `keepIfNewer` drops a policy whose time is not later than the stored
    // one. A missing card, or one without a usable answer, is passed over.
    follow(card_id) {
      const card = brand.cards.get(card_id);
      const policy = card && policyFrom(card);
      if (policy) decisions.keepIfNewer(policy);
    },

    rules: createSupportRules(brand),

    sectionsFor({ skills }) {
      // Roles without the support skill get no section, which keeps the merchant's decisions out
      // of prompts that don't deal with customers.
      if (!skills.some(({ name }) => name === SUPPORT_SKILL)) return [];
      const text = answeredBoundariesBlock(answered());
      return text === undefined ? [] : [{ id: "support_boundaries", name: "业务边界", order: SECTION_ORDER, text }];
    },

    port: createBoundariesPort(brand, decisions),
  };
}

/** Only what a person decided: nothing that the mandate let pass, and no refusal. */
function policyFrom(card: ApprovalItem): AnsweredPolicy | undefined {
  const boundary_id = boundaryAskedIn(card);
  const { id: approval_item_id, decision } = card;
  // An undecided card has no `decision` yet. One decided by the mandate is skipped, since
  // otherwise an automatic approval would be kept as the merchant's own word.
  if (boundary_id === undefined || !decision || decision.by === MANDATE_DECIDER) return undefined;
  const { by, at } = decision;
  // The time is that of the decision, not of this call, and `keepIfNewer` relies on it to tell a
  // late repeat from a newer answer.
  return answerBoundary(boundary_id, answerIn(decision), { by, at, approval_item_id });
}
