import type { WebSource } from "@quorvane-ai/kiv-web";
import { tokensOf } from "./query.ts";

const DEFAULT_K = 60;
/** The share of their words that two titles of one page have in common. */
const SAME_TITLE_SIMILARITY = 0.9;

/** Reciprocal rank fusion: what several lists rank high comes first. Ties stay in the order of their first sighting. */
export function fuseRanks(lists: readonly (readonly WebSource[])[], givenK?: number | null): WebSource[] {
  const k = givenK && givenK > 0 ? givenK : DEFAULT_K;
  const scored = new Map<string, Scored>();
  for (const list of lists) {
    for (const [rank, source] of list.entries()) {
      const seen = scored.get(keyOf(source)) ?? { source, score: 0 };
      scored.set(keyOf(source), { source: seen.source, score: seen.score + 1 / (k + rank) });
    }
  }
  return bestFirst([...scored.values()]);
}

/** The first of several duplicates stays, and takes from the later ones what it lacks. */
export function removeDuplicates(sources: readonly WebSource[], strategy: "url" | "url+title"): WebSource[] {
  const kept = new Map<string, WebSource>();
  for (const source of sources) {
    const first = kept.get(keyOf(source)) ?? (strategy === "url+title" ? sameTitled(source, kept.values()) : undefined);
    kept.set(keyOf(first ?? source), filledFrom(first ?? source, source));
  }
  return [...kept.values()];
}

/** A word of the query counts three times in the title, twice in the snippet and once in the address. */
export function rerank(sources: readonly WebSource[], query: string): WebSource[] {
  const wanted = tokensOf(query);
  const found = (text?: string): number => tokensOf(text).intersection(wanted).size;
  return bestFirst(
    sources.map((source) => ({
      source,
      score: 3 * found(source.title) + 2 * found(source.snippet) + found(source.url),
    })),
  );
}

interface Scored {
  readonly source: WebSource;
  readonly score: number;
}

function bestFirst(scored: readonly Scored[]): WebSource[] {
  return scored.toSorted((one, other) => other.score - one.score).map(({ source }) => source);
}

function keyOf({ url }: WebSource): string {
  return url.toLowerCase();
}

function sameTitled({ title }: WebSource, others: Iterable<WebSource>): WebSource | undefined {
  const own = tokensOf(title);
  if (own.size === 0) return undefined;
  return [...others].find((other) => {
    const theirs = tokensOf(other.title);
    return own.intersection(theirs).size / own.union(theirs).size >= SAME_TITLE_SIMILARITY;
  });
}

function filledFrom(first: WebSource, { title, snippet, publishedAt }: WebSource): WebSource {
  return { ...(title && { title }), ...(snippet && { snippet }), ...(publishedAt && { publishedAt }), ...first };
}
