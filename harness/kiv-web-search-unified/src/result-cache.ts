/*
 * Keeps search results in memory for five minutes, at most a hundred of them, under a hash of the
 * search's parameters. The caller passes the clock in.
 */
import { hash } from "node:crypto";
import type { WebSearchResult } from "@quorvane-ai/kiv-web";
import type { Filters } from "./filters.ts";

const LIFETIME_MS = 5 * 60_000;
const MAX_ENTRIES = 100;

export function cacheKey(query: string, filters: Filters, count: number, ids: readonly string[], mode: string): string {
  // Sorted ids give the same key whatever order the backends are configured in.
  const search = { q: query, f: filters, n: count, b: ids.toSorted().join(","), m: mode };
  return hash("sha256", JSON.stringify(search)).slice(0, 32);
}

/** The latest answers. It keeps and gives copies, so that no caller changes another's result. */
export class ResultCache {
  /** Oldest first. */
  private readonly entries = new Map<string, { result: WebSearchResult; expiresAt: number }>();

  get(key: string, now: number): WebSearchResult | undefined {
    const entry = this.entries.get(key);
    return entry !== undefined && entry.expiresAt > now ? structuredClone(entry.result) : undefined;
  }

  set(key: string, result: WebSearchResult, now: number): void {
    // Overwriting would leave a key at its old place in the Map. Deleting it first moves it to the
    // end, so the first key is the oldest one.
    this.entries.delete(key);
    this.entries.set(key, { result: structuredClone(result), expiresAt: now + LIFETIME_MS });
    const [oldest] = this.entries.keys();
    if (oldest !== undefined && this.entries.size > MAX_ENTRIES) this.entries.delete(oldest);
  }
}
