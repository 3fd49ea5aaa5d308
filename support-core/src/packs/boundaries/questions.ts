/*
 * Turns an open question into an `ApprovalRequest`, the object behind a card that a person
 * answers. There are three sources: a boundary without an answer, a learned statement awaiting
 * consent, and a fact that a draft lacks. The builders only compute and return an object; they
 * store nothing and keep no state. Repeats are recognised by `dedupe_key`, so what goes into that
 * key decides how often a question comes up. Titles are passed through `sanitizeLabel` with a
 * limit, while the payload keeps the full question.
 */
import { sanitizeLabel } from "@plenvaro/contracts/label";
import type { KnowledgeCandidate } from "../../learning/knowledge-candidate.ts";
import type { SupportBoundary } from "../boundary.ts";

/** A question to a person, as a card asks it. */
export interface ApprovalRequest<Payload> {
  kind: "policy_change" | "knowledge_update";
  title: string;
  summary: string;
  /** The same for the same question, so that it is asked once. */
  dedupe_key: string;
  priority: "queue";
  subject?: { type: string; id: string };
  payload: Payload;
}

export interface AskContext {
  workspace_id: string;
  run_id?: string;
  conversation_id?: string;
  intent?: string;
}

/**
 * What a card needs to show one option. The `value` that a boundary option also has is not copied,
 * so a choice is traced back to it by `id`.
 */
interface Choice {
  id: string;
  label: string;
}

export interface PolicyQuestion {
  form: "policy_question";
  boundary_id: string;
  question: string;
  label: string;
  options: Choice[];
  allows_custom: true;
  context: string;
  trigger: Omit<AskContext, "workspace_id">;
}

/**
 * Limits for card titles only; the question in the payload is not shortened.
 */
const MAX_QUESTION_TITLE_CHARS = 40;
const MAX_KNOWLEDGE_TITLE_CHARS = 60;

/** Asks the merchant for a decision that a case needs. */
export function policyQuestionRequest(
  { id, label, question, options }: SupportBoundary,
  { workspace_id, run_id, conversation_id, intent }: AskContext,
): ApprovalRequest<PolicyQuestion> {
  // Used twice, as the card's summary and as `context` in the payload, so both read the same.
  const context = `AI 第一次遇到与「${label}」有关的场景，这条业务边界还没有答案。答过一次之后，AI 起草时就能直接按这个口径说，不用再问。`;
  // The key holds only the workspace and the boundary: workspace "w1" gives
  // "w1:policy_change:policy.refund_window" whichever conversation raised it. Run, conversation
  // and intent go into `trigger` instead, and an undefined one leaves no key there at all.
  return {
    kind: "policy_change",
    title: sanitizeLabel(question, MAX_QUESTION_TITLE_CHARS),
    summary: context,
    dedupe_key: `${workspace_id}:policy_change:${id}`,
    priority: "queue",
    payload: {
      form: "policy_question",
      boundary_id: id,
      question,
      label,
      options: options.map((option) => ({ id: option.id, label: option.label })),
      allows_custom: true,
      context,
      trigger: {
        ...(run_id !== undefined && { run_id }),
        ...(conversation_id !== undefined && { conversation_id }),
        ...(intent !== undefined && { intent }),
      },
    },
  };
}

type KnowledgeConfirmation = Pick<
  KnowledgeCandidate,
  "layer" | "question" | "statement" | "category" | "hold_reasons" | "commitments" | "deidentified" | "provenance"
> & { form: "knowledge_update"; candidate_key: string; options: Choice[] };

/** Asks whether what was learned may be quoted. */
export function knowledgeUpdateRequest(
  candidate: KnowledgeCandidate,
  {
    workspace_id,
    alternatives = [],
    subject = { type: "fact_card", id: candidate.key },
  }: { workspace_id: string; alternatives?: readonly string[]; subject?: { type: string; id: string } },
): ApprovalRequest<KnowledgeConfirmation> {
  const { key, layer, question, statement, category, hold_reasons, commitments, deidentified, provenance } = candidate;
  // The key rests on the candidate's key, not on its wording, so a reworded statement under the
  // same key counts as the same question. The title's prefix is added before the limit applies and
  // uses up part of the 60. Alternatives get ids by position: ["A", "B"] become `alt_1` and
  // `alt_2` after `as_proposed`, so their order matters when an answer is read back.
  return {
    kind: "knowledge_update",
    title: sanitizeLabel(`知识确认：${question}`, MAX_KNOWLEDGE_TITLE_CHARS),
    summary:
      hold_reasons.length === 0
        ? "这条口径可以直接进知识库，采纳后 AI 起草时会引用它。"
        : `这条口径要你确认（${holdReasonsText(hold_reasons)}），采纳后 AI 才会引用。`,
    dedupe_key: `${workspace_id}:knowledge_update:${key}`,
    priority: "queue",
    subject,
    payload: {
      form: "knowledge_update",
      candidate_key: key,
      layer,
      question,
      statement,
      category,
      options: [
        { id: "as_proposed", label: "按这条写法采纳" },
        ...alternatives.map((label, index) => ({ id: `alt_${index + 1}`, label })),
      ],
      hold_reasons,
      commitments,
      deidentified,
      provenance,
    },
  };
}

const HOLD_REASONS: ReadonlyMap<string, string> = new Map([
  ["commitment", "里面有对客户的承诺"],
  ["personal_data", "可能带着客户的个人信息"],
]);

/**
 * A reason without a text in the map is shown as its raw code, so it is not lost. No reasons give
 * an empty string, which is why `knowledgeUpdateRequest` picks another summary in that case.
 */
export function holdReasonsText(reasons: readonly string[]): string {
  return reasons.map((reason) => HOLD_REASONS.get(reason) ?? reason).join("、");
}

/**
 * The keys are the values of `need` that can be asked about. Adding an entry is enough to make
 * `aiQuestionRequest` ask for one more.
 */
const NEED_QUESTIONS: ReadonlyMap<string, { question: string; options: readonly Choice[] }> = new Map([
  [
    "order_number",
    {
      question: "客户没给订单号，查不到他的订单。怎么办？",
      options: [
        { id: "ask_customer", label: "先向客户要订单号" },
        { id: "look_up", label: "我去店铺后台查，查到了告诉你" },
      ],
    },
  ],
  [
    "return_address",
    {
      question: "客户要退货，退货地址是哪里？",
      options: [{ id: "ask_customer_to_wait", label: "先请客户等我们发退货说明" }],
    },
  ],
  [
    "price",
    {
      question: "客户问价格，资料里没有。按什么价格回？",
      options: [{ id: "shop_price", label: "请客户看店铺页面上的价格" }],
    },
  ],
  [
    "delivery_date",
    {
      question: "客户问什么时候到，没有可靠的日期。怎么回？",
      options: [
        { id: "no_date", label: "只说在途，不给日期" },
        { id: "check_carrier", label: "我去问物流，问到了告诉你" },
      ],
    },
  ],
]);

/** Asks for what a draft lacks. Nothing for a need that no question is written for. */
export function aiQuestionRequest(
  need: string,
  {
    workspace_id,
    conversation_id,
    highlights = [],
  }: { workspace_id: string; conversation_id?: string; highlights?: readonly string[] },
) {
  const asked = NEED_QUESTIONS.get(need);
  if (!asked) return undefined;
  const { question, options } = asked;
  // Unlike a boundary question, this one is keyed by conversation: need "price" in conversation
  // "c1" gives "w1:ai_question:price:c1". Without a conversation, "workspace" takes its place, so
  // such requests share one key per need. The kind is `policy_change` here too, and only `form`
  // tells the two payloads apart. The arrays are copied so that a change to the payload's lists
  // leaves the shared table as it is.
  return {
    kind: "policy_change",
    title: sanitizeLabel(question, MAX_QUESTION_TITLE_CHARS),
    summary: "AI 起草到一半缺了这份资料，给它一个做法就能继续。",
    dedupe_key: `${workspace_id}:ai_question:${need}:${conversation_id ?? "workspace"}`,
    priority: "queue",
    payload: {
      form: "ai_question",
      need,
      question,
      options: [...options],
      allows_custom: true,
      highlights: [...highlights],
    },
  } satisfies ApprovalRequest<unknown>;
}
