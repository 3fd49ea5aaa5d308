import { termsOf } from "../ngrams.ts";

export interface QueryTerm {
  term: string;
  /** The term as one quoted FTS5 phrase over the n-gram column. */
  phrase: string;
}

/** They stand in most questions, and would make every card a match. */
const QUERY_STOPWORDS: ReadonlySet<string> = new Set(
  `a about am an and any are as at be but by can could dear did do does for from had has have hello hi how i if in is it
  its me my of on or our please regards s so t thank thanks that the their there they this to us was we were what when
  where which who why will with would you your
  的 了 吗 呢 吧 是 我 你 您 请问 你好 您好 谢谢 一下 我们 你们 这个 那个 什么 怎么 如何 是否 可以`.split(/\s+/),
);

/** A whole mail can be the query, and a Chinese one gives a phrase for each character. */
const MOST_PHRASES = 600;

/** In their order, each once. */
export function queryTerms(text: string, options: { dropStopwords?: boolean } = {}): QueryTerm[] {
  const phrases = new Map<string, string>();
  for (const { term, parts } of termsOf(text)) {
    if (!(options.dropStopwords && QUERY_STOPWORDS.has(term))) phrases.set(term, quoted(parts.join(" ")));
  }
  return Array.from(phrases, ([term, phrase]) => ({ term, phrase }));
}

/**
 * Matches a card with any of the terms. A Chinese term is a whole clause, which a card seldom repeats, so each of its
 * pairs of characters matches too. Nothing when there is no term.
 */
export function matchExpression(terms: readonly QueryTerm[]): string | undefined {
  const phrases = terms.flatMap(({ term, phrase }) => {
    // The index holds Chinese in pairs, so one character is found as the start of a pair.
    if (/^\p{sc=Han}$/u.test(term)) return [`${phrase} *`];
    const parts = termsOf(term).flatMap(({ parts }) => parts.filter((part) => !QUERY_STOPWORDS.has(part)));
    return [phrase, ...parts.map(quoted)];
  });
  const distinct = [...new Set(phrases)].slice(0, MOST_PHRASES);
  return distinct.length === 0 ? undefined : `ngram : (${distinct.join(" OR ")})`;
}

/** So that nothing in it is read as query syntax. */
function quoted(text: string): string {
  return `"${text.replaceAll('"', '""')}"`;
}
