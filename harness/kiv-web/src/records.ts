export interface WebSearchRequest {
  readonly query: string;
  /** Without it, a provider takes its own default. */
  readonly maxResults?: number;
  /** Asks a provider to look into specialised indexes too, where it has some. */
  readonly deepCoverage?: boolean;
}

/** One hit of a search. An optional member is absent, never empty. */
export interface WebSource {
  readonly url: string;
  readonly title?: string;
  /** An excerpt or a description. */
  readonly snippet?: string;
  /** Longer than the snippet, and written by the provider. */
  readonly summary?: string;
  /** A date or an age, in the provider's own words. */
  readonly publishedAt?: string;
  /** The engine from which a meta-search has the hit. */
  readonly sourceEngine?: string;
}

export interface WebSearchResult {
  /** Best first. */
  readonly sources: readonly WebSource[];
  /** An answer that the provider wrote beside the hits. */
  readonly content?: string;
  /** Further sources were dropped. */
  readonly truncated: boolean;
}

export interface WebFetchRequest {
  readonly url: string;
}

export interface WebFetchBody {
  readonly kind: "html" | "text";
  readonly content: string;
}

export interface WebFetchResult {
  /** The address after all redirects. */
  readonly url: string;
  /** Reported, not judged: an error page is a result too. */
  readonly statusCode: number;
  readonly body: WebFetchBody;
  /** A limit on bytes or characters cut the body. */
  readonly truncated: boolean;
}

export interface WebProvider {
  /** Unique among the providers of its kind. */
  readonly id: string;
  /** Whether it can serve at all. Asked before each call. */
  available(): boolean;
}

export interface WebSearchProvider extends WebProvider {
  /** For settings pages. */
  readonly description?: string;
  /** Whether a search would have a credential in a conversation on this model provider. */
  ready?(llmProvider: string): Promise<boolean>;
  /** Fails with a `WebError`. */
  search(request: WebSearchRequest, signal: AbortSignal): Promise<WebSearchResult>;
}

export interface WebFetchProvider extends WebProvider {
  /** Fails with a `WebError`. */
  fetch(request: WebFetchRequest, signal: AbortSignal): Promise<WebFetchResult>;
}
