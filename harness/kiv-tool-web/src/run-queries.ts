/*
 * Runs the queries of one call side by side and makes a single result of the answers. The queries
 * are checked, searched and merged, and `modelForm` then shortens what is left. One failed search
 * fails the whole call, so there is never a partial result.
 */
import { headOfText } from "@quorvane-ai/kiv-output-retention";
import type { WebRuntime, WebSearchResult, WebSource } from "@quorvane-ai/kiv-web";
import type { WebToolsConfig } from "./plugin.ts";

interface Answered extends WebSearchResult {
  readonly query: string;
}

/** One result for all the queries of a call, with its sources as the model gets them. */
export async function runQueries(
  web: WebRuntime,
  queries: readonly string[],
  { searchMaxQueries, searchMaxResults, searchSummaryMaxChars }: WebToolsConfig,
  signal: AbortSignal,
): Promise<WebSearchResult> {
  checkQueries(queries, searchMaxQueries);
  // The limit was checked before repeats are dropped: with a limit of 4, five equal queries are
  // refused, though they would make one search. Only exact repeats count as equal.
  const results = await searchAll(web, [...new Set(queries)], searchMaxResults, signal);
  // A single answer isn't merged, so its content gets no `###` heading with the query.
  const { sources, content, truncated } = (results.length === 1 && results[0]) || merge(results, searchMaxResults);
  return {
    sources: sources.map((source) => modelForm(source, searchSummaryMaxChars)),
    ...(content && { content }),
    truncated,
  };
}

function checkQueries(queries: readonly string[], most: number): void {
  if (queries.length === 0) throw new Error("queries must contain at least one query");
  if (queries.length > most)
    throw new Error(`queries must contain at most ${most} ${most === 1 ? "query" : "queries"}`);
  if (queries.some((query) => query.trim() === "")) throw new Error("each query must be a non-empty string");
}

/** The first failure aborts the other searches, and is thrown when they have all ended. */
async function searchAll(
  web: WebRuntime,
  queries: readonly string[],
  maxResults: number,
  callSignal: AbortSignal,
): Promise<Answered[]> {
  const batch = new AbortController();
  const signal = AbortSignal.any([callSignal, batch.signal]);
  // The error handler turns a failure into `undefined`, so that `Promise.all` waits for every
  // search and doesn't reject at the first failure.
  const results = await Promise.all(
    queries.map((query) =>
      web.search({ query, maxResults }, signal).then(
        (result) => ({ ...result, query }),
        (error: unknown) => batch.abort(error),
      ),
    ),
  );
  // A controller keeps the reason of its first abort, so failures that the abort itself causes
  // don't replace the real one. Past this line no result is `undefined`, and the filter only tells
  // the compiler so.
  batch.signal.throwIfAborted();
  return results.filter((result) => result !== undefined);
}

/** Rank by rank, so that every query's best hits are among those that the cap leaves. */
function merge(results: readonly Answered[], cap: number): WebSearchResult {
  // The map keeps the order of insertion and the first source of each address. Sources x, y and y,
  // z give x, y, z; a cap of 2 leaves x and y, the best hit of each query, and sets `truncated`.
  const byUrl = new Map<string, WebSource>();
  const longest = Math.max(...results.map(({ sources }) => sources.length));
  for (let rank = 0; rank < longest; rank += 1) {
    for (const { sources } of results) {
      const source = sources[rank];
      if (source !== undefined && !byUrl.has(source.url)) byUrl.set(source.url, source);
    }
  }
  return {
    sources: [...byUrl.values()].slice(0, cap),
    content: results.flatMap(({ query, content }) => (content ? `### ${query}\n\n${content}` : [])).join("\n\n"),
    truncated: byUrl.size > cap || results.some(({ truncated }) => truncated),
  };
}

function modelForm({ url, title, snippet, publishedAt, summary = "" }: WebSource, maxChars: number): WebSource {
  // Line breaks and runs of blanks become one space before the length is measured. At a limit of
  // 1000, a longer summary is cut to 999 characters to leave room for the ellipsis, and one of
  // blanks alone is left out.
  const line = summary.replaceAll(/\s+/g, " ").trim();
  return {
    url,
    ...(title && { title }),
    ...(snippet && { snippet }),
    ...(publishedAt && { publishedAt }),
    ...(line && { summary: line.length > maxChars ? `${headOfText(line, maxChars - 1)}…` : line }),
  };
}
