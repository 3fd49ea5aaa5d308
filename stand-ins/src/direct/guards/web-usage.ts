/*
 * Counts the searches and page fetches of one run, and refuses a call that would pass the limit in
 * its request. A refusal leaves the counts as they were, while an accepted call is counted before
 * its outcome is known.
 */
import type { JsonObject } from "@plenvaro/contracts";
import { bareToolName, type RunRequest } from "@plenvaro/contracts/runs";
import { WEB_FETCH_TOOL, WEB_SEARCH_TOOL } from "../catalogue/tool-names.ts";

/** Holds one run to its limits of searches and fetched pages. */
export class WebUsageCounter {
  searches = 0;
  fetches = 0;
  private readonly web: RunRequest["web"];

  constructor(request: RunRequest) {
    this.web = request.web;
  }

  /** Counts the call, or says why it is refused. Other tools pass uncounted. */
  take(name: string, { queries }: JsonObject): string | undefined {
    const tool = bareToolName(name);
    if (tool !== WEB_SEARCH_TOOL && tool !== WEB_FETCH_TOOL) return undefined;
    if (!this.web?.tools.includes(tool)) return `web_not_enabled: 这次运行没开 ${tool}`;
    if (tool === WEB_FETCH_TOOL) return this.takeFetch(this.web.max_fetches);
    // Three queries in one call cost three searches; a missing or empty list still costs one.
    return this.takeSearches(Math.max(1, Array.isArray(queries) ? queries.length : 0), this.web.max_searches);
  }

  private takeSearches(count: number, most: number): string | undefined {
    // A batch is taken whole or not at all: with 3 of 5 searches used, three queries are refused,
    // but two still fit.
    if (this.searches + count > most) {
      return `web_search_limit: 这次运行最多搜 ${most} 次（已经搜了 ${this.searches} 次），先用手上的结果`;
    }
    this.searches += count;
    return undefined;
  }

  private takeFetch(most: number): string | undefined {
    if (this.fetches + 1 > most) {
      return `web_fetch_limit: 这次运行最多抓 ${most} 个网页（已经抓了 ${this.fetches} 个），先用手上的内容`;
    }
    this.fetches += 1;
    return undefined;
  }
}
