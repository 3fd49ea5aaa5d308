import type { SerpQuery } from "./serp-query.ts";

export const SEARCH_DATA_PROVIDERS: readonly string[] = ["dataforseo", "serpapi", "serper"];
/** The Claude model whose answers are watched. */
export const CLAUDE_GEO_MODEL = "claude-sonnet-4-5";

export interface SerpPage {
  items: unknown[];
  [field: string]: unknown;
}

/** An outside search service that a brand pays itself. Its failures are `SearchDataError`s. */
export interface SearchProvider {
  engines: readonly string[];
  serp(query: SerpQuery, key: string, fetch: typeof globalThis.fetch): Promise<SerpPage>;
  /** Fails when the key doesn't work. */
  test(key: string, fetch: typeof globalThis.fetch): Promise<unknown>;
  /** For one that can put a question to AI assistants. */
  aiAnswers?(probe: AiProbe, key: string, fetch: typeof globalThis.fetch): Promise<unknown[]>;
  /** The models that it can ask on a platform. */
  models?(platform: string, key: string, fetch: typeof globalThis.fetch): Promise<string[]>;
}

export interface AiProbe {
  question: string;
  platforms: string[];
  /** The brand, its competitors, country and language. */
  [context: string]: unknown;
}
