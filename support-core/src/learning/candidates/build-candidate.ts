import { cutText } from "@plenvaro/contracts/cut-text";
import { sanitizeExternal } from "@plenvaro/contracts/text";
import { hasPersonalInfo } from "../../chat/answers/personal-info.ts";
import { scanPolicySensitiveText } from "../../packs/rules/policy-scan.ts";
import { foldText } from "../../text/folded-text.ts";
import type { CandidateInput, KnowledgeCandidate } from "../knowledge-candidate.ts";
import { deidentify } from "./deidentify.ts";
import { isNoInformation } from "./no-information.ts";
import { topicOf } from "./topics.ts";

/** A question or a reply with fewer says too little to learn from. */
export const MIN_CANDIDATE_CHARS = 6;

const MAX_STATEMENT_CHARS = 3000;
const MAX_QUESTION_CHARS = 500;
const MAX_QUOTE_CHARS = 200;
const MAX_COMMITMENT_CHARS = 160;
const MOST_COMMITMENTS = 10;
/** Where something of the customer's stood. */
const GAP = /\[(?:order|contact|number|name|redacted:\w+)\]/;
/** "Yes [name], we do." */
const ADDRESSED = /,?\s\[name\](?=[,.!?])/g;
/** What the brand says of itself is surer than what a colleague once wrote. */
const CONFIDENCE = { merchant_instruction: 0.8, human_reply: 0.7 };
const SENTENCE_END = /(?<=[.!?。！？\n])/;
const NO_WORD = /[^\p{L}\p{N}]+/gu;

/** Nothing for a text that answers nothing, or only the one customer to whom it was written. */
export function knowledgeCandidate({ text, source, ref, at, question: asked }: CandidateInput) {
  const isReply = source === "human_reply";
  const clean = (written: string) =>
    isReply ? deidentify(sanitizeExternal(written)).replace(ADDRESSED, "") : sanitizeExternal(written);
  const answer = isReply ? withoutGaps(clean(text)) : clean(text);
  const [statement, question] = [cutText(answer, MAX_STATEMENT_CHARS), cutText(clean(asked), MAX_QUESTION_CHARS)];
  const key = questionKey(question);
  if (key === "" || statement === "" || isNoInformation(statement)) return undefined;

  const { commitments } = scanPolicySensitiveText(statement);
  const isPolicy = scanPolicySensitiveText(`${question}\n${statement}`).policy_sensitive;
  const isPersonal = isReply && hasPersonalInfo(statement);
  const candidate: KnowledgeCandidate = {
    key: `support:${key}`,
    layer: isPolicy ? "policy" : isReply ? "phrasing" : "fact",
    subject: { type: "support_answer", key: `support:${key}` },
    question,
    statement,
    category: topicOf(question),
    confidence: CONFIDENCE[source],
    provenance: { source, ref, quote: cutText(statement, MAX_QUOTE_CHARS), at },
    hold_reasons: [
      ...(isPolicy ? ["policy"] : []),
      ...(commitments.length > 0 ? ["commitment"] : []),
      ...(isPersonal ? ["personal_data"] : []),
    ],
    commitments: commitments.slice(0, MOST_COMMITMENTS).map((phrase) => cutText(phrase, MAX_COMMITMENT_CHARS)),
    deidentified: isReply,
  };
  return candidate;
}

/** What a reply says to other customers too. */
function withoutGaps(reply: string): string {
  const sentences = reply.split(SENTENCE_END);
  return sentences
    .filter((sentence) => !GAP.test(sentence))
    .join("")
    .trim();
}

/** Each piece of knowledge once: the first that was found. */
export function knowledgeCandidates(inputs: readonly CandidateInput[]): KnowledgeCandidate[] {
  return distinctCandidates(inputs.flatMap((input) => knowledgeCandidate(input) ?? []));
}

export function distinctCandidates(candidates: readonly KnowledgeCandidate[]): KnowledgeCandidate[] {
  return [...Map.groupBy(candidates, ({ key }) => key).values()].flatMap((same) => same.slice(0, 1));
}

/** The same for one question, however it is punctuated and spaced. */
export function questionKey(question: string): string {
  return cutText(foldText(question).replace(NO_WORD, " ").trim(), MAX_QUESTION_CHARS);
}
