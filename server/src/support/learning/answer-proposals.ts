import type { FactProposal } from "@plenvaro/knowledge";
import { type KnowledgeCandidate, toFactCardDraft } from "@plenvaro/support-core/learning";
import type { Brand } from "../../assembly/brand.ts";

export const SUPPORT_ANSWER = "support_answer";

/** What the workstation shows beside a learned answer. */
export interface AnswerDetails {
  refs: string[];
  /** "shadow:" and an intent, "site" or "history". */
  basis: string;
  title?: string;
  question_zh?: string;
  answer_zh?: string;
}

/** The card that a person is asked about. */
export function answerProposal(
  brand: Brand,
  person_id: string,
  candidate: KnowledgeCandidate,
  details: AnswerDetails,
): FactProposal {
  const { question, statement: answer, category, hold_reasons, commitments } = candidate;
  const owner = brand.anchor()?.person_id ?? person_id;
  return {
    ...toFactCardDraft(candidate, { workspace_id: brand.id, owner, created_by_id: "support-learning" }),
    structured: { question, answer, category, hold_reasons, commitments, ...details },
  };
}
