import type { Language } from "../../chat/language.ts";
import { foldText } from "../../text/folded-text.ts";

/** Each language has its terms in one line, separated by commas. */
export type TopicWords = Readonly<Record<Language, string>>;

/** Each topic serves several tables, and folding its terms is most of the time that loading them takes. */
const termsByTopic = new Map<TopicWords, string[]>();

/**
 * The terms of the given topics, with and without their accents. One in Latin letters is looked for at the start of a
 * word, any other one anywhere. So "refund" finds "refunded" too, and "reso", Italian for a return, would find "resolved".
 */
export function termsOf(...topics: readonly TopicWords[]): string[] {
  return [...new Set(topics.flatMap((topic) => termsByTopic.getOrInsertComputed(topic, termsIn)))];
}

function termsIn(topic: TopicWords): string[] {
  const terms = Object.values(topic).flatMap((line) => line.split(", "));
  return terms.flatMap((term) => [term, foldText(term)]);
}
