/*
 * Turns a cluster of answered mails into one knowledge candidate with the help of a model.
 * historyPrompt builds the request, parseHistorySummary reads the reply, and historyCandidate
 * joins the two. The last step needs the cluster that the prompt was made from, because category
 * and threads are taken from there and not from the reply.
 */
import { cutText, jsonObjectInAnswer } from "@plenvaro/contracts/text";
import { knowledgeCandidate } from "../candidates/build-candidate.ts";
import { deidentifierOf } from "../candidates/deidentify.ts";
import { confidenceIn } from "../candidates/confidence.ts";
import { stageIn, stageOfQuestion } from "../candidates/stages.ts";
import type { KnowledgeCandidate, Stage } from "../knowledge-candidate.ts";
import type { HistoryCluster } from "./clusters.ts";

export interface HistoryPrompt {
  instruction: string;
  examples: { customer_question: string; human_reply: string }[];
  category: string;
}

/** The brand's line on a topic, as a model reads it from the replies. */
export interface HistorySummary {
  question: string;
  answer: string;
  /** From 0 to 1. */
  confidence?: number;
  stage?: Stage;
}

const EXAMPLE_MAX_CHARS = 800;
/**
 * The cluster lists its threads newest first, so of 45 the newest 20 are named.
 */
const MOST_NAMED_THREADS = 20;
/** A line drawn from many replies is surer than one sentence of one mail, and still no certainty. */
const MAX_CONFIDENCE = 0.9;

export function historyPrompt({ size, category, examples }: HistoryCluster): HistoryPrompt {
  return {
    instruction: [
      `下面是 ${size} 封历史邮件里「客户问题 → 我们同事的真实回复」的例子，主题是「${category}」。`,
      "请归纳出一条**我们的口径**：客户通常怎么问，我们的标准答案是什么。",
      "只写这些回复里真实出现过的内容；同事之间说法不一致时，写出分歧而不是挑一个。",
      '不要编造天数、金额、比例这类具体数值——例子里没写死的，就说"按具体情况"。',
    ].join("\n"),
    examples: examples.map(({ question, human_answer, customer }) => {
      const clean = deidentifierOf([question, human_answer], customer);
      // Cleans before it cuts. The other way round, a name or number split at the limit might no
      // longer be recognised.
      const shown = (text: string) => cutText(clean(text), EXAMPLE_MAX_CHARS);
      return { customer_question: shown(question), human_reply: shown(human_answer) };
    }),
    category,
  };
}

export function parseHistorySummary(reply: string): HistorySummary | undefined {
  // A reply without a JSON object becomes an empty one here, and then fails the check for question
  // and answer.
  const { question, answer, confidence: rated, stage: named } = jsonObjectInAnswer(reply) ?? {};
  if (typeof question !== "string" || typeof answer !== "string" || !question.trim() || !answer.trim())
    return undefined;
  const [confidence, stage] = [confidenceIn(rated), stageIn(named)];
  // Confidence is compared with undefined because 0 is a valid rating, which a plain truth test
  // would drop.
  return { question, answer, ...(confidence !== undefined && { confidence }), ...(stage && { stage }) };
}

/**
 * The model's stage goes first, then the wording of the question, then "both". A rating of 0.97 is
 * lowered to 0.9 and one of 0.4 stays; without a rating, the candidate's own confidence is used
 * under the same cap.
 */
export function historyCandidate(
  { category, thread_ids }: HistoryCluster,
  { question, answer, confidence, stage }: HistorySummary,
  at: string,
): KnowledgeCandidate | undefined {
  const ref = `history:${category}:${thread_ids.length}`;
  const candidate = knowledgeCandidate({ text: answer, source: "human_reply", ref, at, question });
  if (!candidate) return undefined;
  return {
    ...candidate,
    category,
    stage: stage ?? stageOfQuestion(question) ?? "both",
    confidence: Math.min(MAX_CONFIDENCE, confidence ?? candidate.confidence),
    provenance: { ...candidate.provenance, ref: `history:${thread_ids.slice(0, MOST_NAMED_THREADS).join(",")}` },
  };
}
