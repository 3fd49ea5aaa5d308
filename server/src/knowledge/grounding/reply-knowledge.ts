import { baseRoleId } from "@plenvaro/contracts/team";
import type { FactLayer, Knowledge, KnowledgeHit, SearchRequest } from "@plenvaro/knowledge";
import type { Brand } from "../../assembly/brand.ts";
import { GROSS_MARGIN_SUBJECT } from "../../organizations/index.ts";
import type { BrandKnowledge } from "../brand-knowledge.ts";
import { STAGED_SUBJECT } from "../staged/staged-knowledge.ts";

export interface ReplyContext extends Pick<SearchRequest, "budget_cap_chars"> {
  /** Of the conversation. What its customer has told before decides which facts fit. */
  thread_id?: string;
}

/** Whether the customer of a conversation has bought already. Nothing where that is unknown. */
export type StageFor = (text: string, thread_id: string) => Promise<SearchRequest["stage"]>;

export interface ReplyKnowledgeHit {
  fact_card_id: string;
  statement: string;
  layer: FactLayer;
  stale?: true;
}

export type ReplyKnowledge = (text: string, limit: number, context?: ReplyContext) => Promise<ReplyKnowledgeHit[]>;

/** The margin is nothing to tell an outsider. A taught rule holds for one role, and reaches it among its house rules. */
const NOT_FOR_REPLIES = [GROSS_MARGIN_SUBJECT, STAGED_SUBJECT.rule];

/** Room that the matches leave is filled, since a customer may ask in another language than the cards speak. */
export function searchReplyKnowledge(
  retrieval: Knowledge["retrieval"],
  { limit, ...request }: Omit<SearchRequest, "k" | "mode" | "fill_context" | "except_subjects"> & { limit: number },
): KnowledgeHit[] {
  return retrieval.search({ ...request, k: limit, fill_context: true, except_subjects: NOT_FOR_REPLIES }).hits;
}

/** Reads as whoever holds the role now. A brand without such a position has no reply knowledge. */
export function replyKnowledgeOf(
  brand: Brand,
  { retrieval, access }: BrandKnowledge,
  { role, stageFor }: { role: string; stageFor: StageFor | undefined },
): ReplyKnowledge {
  return async (text, limit, { thread_id, ...context } = {}) => {
    const held = brand.server.roles.assignments
      .listByWorkspace(brand.id)
      .find(({ role_id, revoked_at }) => !revoked_at && baseRoleId(role_id) === role);
    if (!held) return [];
    const actor = access.readerOf({ assignment_id: held.id });
    const stage = thread_id === undefined ? undefined : await stageFor?.(text, thread_id);
    return searchReplyKnowledge(retrieval, { ...context, ...(stage && { stage }), text, limit, actor }).map((hit) => ({
      fact_card_id: hit.fact_card_id,
      statement: hit.statement_redacted,
      layer: hit.layer,
      ...(hit.verification === "stale" && { stale: true }),
    }));
  };
}
