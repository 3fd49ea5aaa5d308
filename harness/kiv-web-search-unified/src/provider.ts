/*
 * Turns one search request into questions to several backends at once and one merged answer. A
 * search shapes the query, looks in the cache, asks the backends that aren't cooling down, then
 * fuses, deduplicates, reranks and cuts their hits. Backends, filters and limits are fixed at
 * construction. The cache and the history belong to an instance, while the health records that
 * decide about cooling are shared through their module.
 */
import { ConcurrencyLimiter } from "@quorvane-ai/kiv-util-values";
import { WebError, type WebSearchProvider, type WebSearchRequest, type WebSearchResult } from "@quorvane-ai/kiv-web";
import { firstSources } from "@quorvane-ai/kiv-web/wire";
import { askBackend } from "./ask-backend.ts";
import type { UnifiedSearchConfig } from "./config.ts";
import type { ConfiguredBackend } from "./configured-backend.ts";
import { collectOutcomes, type FanOut } from "./fan-out.ts";
import { type Filters, normalizeFilters } from "./filters.ts";
import { backendHealth, isCooling } from "./health.ts";
import { SearchHistory } from "./history.ts";
import type { UnifiedSearchHost } from "./plugin.ts";
import { shapeQuery } from "./query.ts";
import { fuseRanks, removeDuplicates, rerank } from "./ranking.ts";
import { cacheKey, ResultCache } from "./result-cache.ts";

/** Asks several backends at once, and makes one ranking of their hits. */
export class UnifiedSearchProvider implements WebSearchProvider {
  readonly id = "unified";
  readonly description = "Unified search";
  /** Only while the settings enable it. */
  readonly history: SearchHistory | undefined;
  private readonly cache: ResultCache | undefined;
  private readonly host: UnifiedSearchHost;
  private readonly config: UnifiedSearchConfig;
  private readonly filters: Filters;
  private readonly backends: readonly ConfiguredBackend[];

  constructor(host: UnifiedSearchHost, config: UnifiedSearchConfig, backends: readonly ConfiguredBackend[]) {
    this.host = host;
    this.config = config;
    this.filters = normalizeFilters(config.filters);
    this.backends = backends.filter(({ enabled, endpoint }) => enabled && endpoint !== "");
    this.cache = config.cacheEnabled ? new ResultCache() : undefined;
    this.history = config.historyEnabled ? new SearchHistory() : undefined;
  }

  /**
   * Cooling backends still count, so this can be true although the next search fails.
   */
  available(): boolean {
    return this.backends.length > 0;
  }

  async search(request: WebSearchRequest, signal: AbortSignal): Promise<WebSearchResult> {
    if (signal.aborted) throw searchAborted();
    const query = shapeQuery(request.query);
    if (query === "") throw new WebError("unified search has no query to search for", "WEB_PROVIDER_ERROR");
    // A request can lower the configured number but not raise it: with 8 configured, asking for 20
    // gives 8 and asking for 3 gives 3.
    const count = Math.min(request.maxResults ?? Infinity, this.config.numResults);
    const ids = this.backends.map(({ id }) => id);
    const key = cacheKey(query, this.filters, count, ids, request.deepCoverage ? "deep" : "");
    // A hit returns before any backend is asked, and so adds nothing to the history.
    const cached = this.cache?.get(key, Date.now());
    if (cached !== undefined) return cached;

    const fanOut = await this.askAll({ ...request, query, maxResults: count }, signal);
    const result = this.merge(fanOut, query, count);
    const { lists, failures, hardError } = fanOut;
    // Without any source, a hard error of one backend wins over the empty result. A single source
    // is enough to suppress it.
    if (result.sources.length === 0 && hardError !== undefined) throw hardError;
    // An answer that a failing backend is missing from would outlast the failure.
    if (failures.length === 0) this.cache?.set(key, result, Date.now());
    // Failed searches have thrown by now, so they leave no entry. The total comes from the
    // outcomes, so a cooling backend, which wasn't asked, isn't in it.
    this.history?.add({
      query,
      time: Date.now(),
      resultCount: result.sources.length,
      backendsOk: lists.length,
      backendsTotal: lists.length + failures.length,
    });
    return result;
  }

  /** Fails unless a backend answers: silence must not pass for "nothing found". */
  private async askAll(request: WebSearchRequest, signal: AbortSignal): Promise<FanOut> {
    const cooling = this.backends.filter(({ id }) => isCooling(backendHealth.get(id), Date.now()));
    const asked = this.backends.filter((backend) => !cooling.includes(backend));
    const limiter = new ConcurrencyLimiter(this.config.concurrency);
    const setting = { host: this.host, config: this.config, filters: this.filters };
    // Waits for every outcome, so that one rejection doesn't cost the answers of the others.
    const outcomes = await Promise.allSettled(
      asked.map((backend) => limiter.run(() => askBackend(backend, request, setting, signal))),
    );
    // An abort shows up above only as rejected outcomes. Without this check it would be reported
    // as backends that failed, or as a partial answer.
    if (signal.aborted) throw searchAborted();
    const fanOut = collectOutcomes(outcomes);
    // One list is enough, even an empty one.
    if (fanOut.lists.length > 0) return fanOut;

    const reasons = [
      ...fanOut.failures.map(({ message }) => message),
      ...cooling.map(({ id }) => `${id} is cooling down after repeated failures (${backendHealth.get(id)?.error})`),
    ];
    const message = `no search backend answered: ${reasons.join("; ") || "none is enabled"}`;
    throw new WebError(message, "WEB_PROVIDER_ERROR");
  }

  /**
   * The order of steps matters. Reranking is a stable sort, so hits with equal scores keep their
   * fused order, and the cut comes last, so that a low hit that matches the query well can still
   * rise into the answer.
   */
  private merge({ lists, content }: FanOut, query: string, count: number): WebSearchResult {
    // The fusion keeps one hit for each address. The others follow it, to fill in what that one lacks.
    const distinct = removeDuplicates([...fuseRanks(lists, this.config.fusionK), ...lists.flat()], this.config.dedupe);
    return { ...firstSources(rerank(distinct, query), count), ...(content && { content }) };
  }
}

function searchAborted(): WebError {
  return new WebError("unified search aborted", "WEB_ABORTED");
}
