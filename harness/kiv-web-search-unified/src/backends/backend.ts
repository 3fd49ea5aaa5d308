import { headOfText } from "@quorvane-ai/kiv-output-retention";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import { WebError, type WebSearchRequest, type WebSearchResult, type WebSource } from "@quorvane-ai/kiv-web";
import { callService, maskSecrets, type ServiceAnswer, type ServiceRequest, textOf } from "@quorvane-ai/kiv-web/wire";
import type { Filters } from "../filters.ts";

const DEFAULT_LIMIT = 8;

/** One search service. */
export interface Backend {
  /** Its name in settings, logs and health reports. */
  readonly id: string;
  /** It needs a key when it has a name for one. */
  readonly defaults: { readonly endpoint: string; readonly apiKeyEnv?: string };
  /** Fails with a `WebError` that names the backend. */
  readonly search: (
    request: WebSearchRequest,
    signal: AbortSignal,
    options: BackendOptions,
    hooks?: BackendHooks,
  ) => Promise<WebSearchResult>;
}

export interface BackendOptions {
  readonly endpoint: string;
  readonly apiKey?: string | undefined;
  readonly model?: string | undefined;
  readonly filters: Filters;
}

/** Holds no credential. */
export interface RecordedRequest {
  readonly endpoint: string;
  readonly toolName?: string;
  readonly body?: JsonObject;
  readonly headers?: Readonly<Record<string, string>>;
}

/** Each is called once in a search. */
export interface BackendHooks {
  recordRequest(request: RecordedRequest): void;
  recordOutcome(outcome: { status: "ok"; count: number } | { status: "error"; message: string }): void;
}

export type Search = WebSearchRequest & BackendOptions & { readonly limit: number };

/** What a reader makes of an answer. An item without an address is a gap. */
export interface Hits {
  readonly sources: readonly (WebSource | undefined)[];
  readonly content?: string | undefined;
}

/** The request of one search, and how to send it and read its answer. */
export interface Exchange {
  readonly request: RecordedRequest;
  run(signal: AbortSignal): Promise<Hits>;
}

/** Adds what all backends have in common: the hooks, the limit, and the form of a failure. */
export function defineBackend(id: string, defaults: Backend["defaults"], plan: (search: Search) => Exchange): Backend {
  return {
    id,
    defaults,
    async search(request, signal, options, hooks) {
      const limit = request.maxResults ?? DEFAULT_LIMIT;
      try {
        const exchange = plan({ ...request, ...options, limit });
        const endpoint = maskSecrets(exchange.request.endpoint, [options.apiKey ?? ""]);
        hooks?.recordRequest({ ...exchange.request, endpoint });
        const { sources: items, content } = await exchange.run(signal);
        const sources = items.filter((source) => source !== undefined).slice(0, limit);
        hooks?.recordOutcome({ status: "ok", count: sources.length });
        return { sources, ...(content && { content }), truncated: false };
      } catch (error) {
        const failure = backendFailure(id, error, signal);
        hooks?.recordOutcome({ status: "error", message: failure.message });
        throw failure;
      }
    },
  };
}

export function backendFailure(id: string, cause: unknown, signal: AbortSignal): WebError {
  if (signal.aborted) return new WebError(`${id} search aborted`, "WEB_ABORTED");
  if (cause instanceof WebError) return cause;
  const reason = maskSecrets(cause instanceof Error ? cause.message : String(cause));
  return new WebError(`${id} search failed: ${reason}`, "WEB_PROVIDER_ERROR", { cause });
}

type Optional = Readonly<Record<string, string | number | undefined>>;

interface HttpRequest extends Pick<ServiceRequest, "headers" | "body"> {
  /** Added to the endpoint's own. */
  readonly parameters?: Optional;
  /** The headers that carry the key. They are not recorded. */
  readonly keyHeaders?: Optional;
}

/** One request to the search's endpoint: a POST when it has a body. */
export function httpExchange(search: Search, http: HttpRequest, read: (answer: ServiceAnswer) => Hits): Exchange {
  const { parameters = {}, keyHeaders = {}, ...recorded } = http;
  const url = URL.parse(search.endpoint);
  if (url === null) throw new Error("the endpoint is no http or https address");
  for (const [name, value] of given(parameters)) url.searchParams.set(name, value);
  const request: ServiceRequest = {
    ...recorded,
    endpoint: url.href,
    method: http.body ? "POST" : "GET",
    headers: { ...http.headers, ...Object.fromEntries(given(keyHeaders)) },
    secrets: [search.apiKey ?? ""],
  };
  return {
    request: { ...recorded, endpoint: url.href },
    run: async (signal) => read(await callService(request, signal)),
  };
}

export function bearer({ apiKey }: BackendOptions): { authorization?: string } {
  return apiKey === undefined ? {} : { authorization: `Bearer ${apiKey}` };
}

/** The beginning of an answer's field, when that is a text. */
export function excerptOf(field: unknown, length: number): string {
  return headOfText(textOf(field) ?? "", length);
}

function given(values: Optional): [string, string][] {
  return Object.entries(values).flatMap(([name, value]) => (value === undefined ? [] : [[name, String(value)]]));
}
