import { DEFECT, ORDER_STATUS, PRODUCT, SHIPPING, WARRANTY } from "../../packs/words/goods-topics.ts";
import { ACCESS, BILLING, FAULT, FEATURES } from "../../packs/words/digital-topics.ts";
import { INVOICE, PRICE, REFUND } from "../../packs/words/shared-topics.ts";
import { termsOf, type TopicWords } from "../../packs/words/topic-words.ts";
import { foldText } from "../../text/folded-text.ts";

const LATIN = /^[a-z\d]/;

/** What support knowledge is filed under, in the order in which a question is tested. */
const TOPICS = [
  ["returns_refunds", patternOf(REFUND)],
  ["warranty", patternOf(WARRANTY)],
  ["order_tracking", patternOf(ORDER_STATUS)],
  ["shipping", patternOf(SHIPPING)],
  ["account_access", patternOf(ACCESS)],
  ["billing", patternOf(BILLING, INVOICE)],
  ["product_issue", patternOf(DEFECT, FAULT)],
  ["product_question", patternOf(PRODUCT, PRICE, FEATURES)],
] as const;

export type Topic = (typeof TOPICS)[number][0] | "other";

export function topicOf(question: string): Topic {
  const text = foldText(question);
  return TOPICS.find(([, words]) => words.test(text))?.[0] ?? "other";
}

/** Thousands of mails are sorted at once, so all terms of a topic are one pattern. */
function patternOf(...topics: readonly TopicWords[]): RegExp {
  const terms = [...new Set(termsOf(...topics).map(foldText))];
  const anyTerm = (some: readonly string[]) => some.map((term) => RegExp.escape(term)).join("|");
  const [latin, others] = [terms.filter((term) => LATIN.test(term)), terms.filter((term) => !LATIN.test(term))];
  return new RegExp(`(?<![a-z\\d])(?:${anyTerm(latin)})|${anyTerm(others)}`);
}
