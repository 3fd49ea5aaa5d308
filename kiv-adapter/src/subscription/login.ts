/*
 * Answers sign-in, model listing, chat and web search for a single provider id, with the grant
 * kept in the given records. Apart from signing out, each operation passes through
 * `onSubscription`, which refuses other providers, builds the registry once and translates the
 * client's errors. Chat and search then look up a model and hand the gateway a stream function
 * bound to it. A search also edits the outgoing payload and gathers output items while the answer
 * streams, then turns them into sources.
 */
import { type ChatRequest, completeOnClient, type ProviderCompletion, type TokenUsage } from "@plenvaro/model-gateway";
import type { Model, ModelRegistry, SignInSession, SubscriptionSettings } from "@quorvane-ai/kiv-llm-client";
import { isJsonObject, type JsonObject } from "@quorvane-ai/kiv-util-values";
import { SubscriptionChatError, subscriptionChatError } from "./chat-error.ts";
import { type CredentialRecords, piCredentialStore } from "./credential-store.ts";
import {
  catalogEntries,
  codexModels,
  loadClient,
  SUBSCRIPTION_CHAT_PROVIDER,
  type SubscriptionCatalogEntry,
} from "./models.ts";
import { codexSearchInput, type SearchLocale, type WebSearchTool, withCodexWebSearch } from "./search-request.ts";
import { sourcesFromCodexOutput, type WebSource } from "./search-sources.ts";

export interface SubscriptionChatRequest extends ChatRequest {
  /** Also one that the built-in catalogue doesn't have. */
  model: string;
}

export interface SubscriptionSearchRequest {
  model: string;
  query: string;
  /** By default 8. */
  maxResults?: number;
  /**
   * The language goes into the prompt only. The market goes there too, and is sent as the person's
   * location when `tool.userLocation` is set.
   */
  locale?: SearchLocale;
  /**
   * Left out, the search has external web access and is told no location.
   */
  tool?: WebSearchTool;
  signal?: AbortSignal;
}

export interface SubscriptionSearchAnswer {
  /**
   * At most `maxResults`, with cited pages before those that were only consulted.
   */
  sources: WebSource[];
  /** What the model wrote around them. */
  text: string;
  usage: TokenUsage;
}

/**
 * One person's subscription. What goes wrong there is a `SubscriptionChatError`. An abort, the gateway's own errors
 * (a model that declined, tools that can't be told apart) and those of the records pass as they are.
 */
export interface SubscriptionLogin {
  /** Settles when the grant is stored. The session shows the page to open, and may be asked for its final address. */
  signIn(provider: string, session: SignInSession): Promise<void>;
  signOut(provider: string): Promise<void>;
  listModels(provider: string, signal?: AbortSignal): Promise<{ models: SubscriptionCatalogEntry[] }>;
  complete(provider: string, request: SubscriptionChatRequest): Promise<ProviderCompletion>;
  nativeSearch(provider: string, request: SubscriptionSearchRequest): Promise<SubscriptionSearchAnswer>;
}

const DEFAULT_MAX_RESULTS = 8;

export function createSubscriptionLogin(
  records: CredentialRecords,
  options: { settings: SubscriptionSettings; fetch?: typeof fetch },
): SubscriptionLogin {
  // Holds the promise and not the registry, so that calls arriving while it is being built wait
  // for the same one.
  let loading: Promise<ModelRegistry> | undefined;

  async function onSubscription<T>(provider: string, work: (registry: ModelRegistry) => Promise<T>): Promise<T> {
    if (provider !== SUBSCRIPTION_CHAT_PROVIDER)
      throw new SubscriptionChatError(`没有叫 ${provider} 的订阅。`, "other");
    // The class has to come from the loaded module: the client's import above is for types only
    // and leaves nothing for `instanceof` to test.
    const { ModelClientError } = await loadClient();
    loading ??= codexModels(records, options);
    try {
      // Without this `await`, a rejection of `work` would leave the function without passing
      // through the catch below.
      return await work(await loading);
    } catch (error) {
      throw error instanceof ModelClientError ? subscriptionChatError(error) : error;
    }
  }

  async function modelOf(registry: ModelRegistry, id: string): Promise<Model> {
    const { subscriptionModel } = await loadClient();
    // An id that the registry doesn't know gets a model made from the base URL, so it can be used
    // all the same.
    return registry.getModel(SUBSCRIPTION_CHAT_PROVIDER, id) ?? subscriptionModel(options.settings.baseUrl, id);
  }

  return {
    signIn: (provider, session) => onSubscription(provider, (registry) => registry.login(provider, session)),

    // Works on the records directly: no registry is built, and their errors reach the caller
    // unchanged.
    signOut: (provider) => piCredentialStore(records).delete(provider),

    listModels: (provider, signal) =>
      onSubscription(provider, async (registry) => ({
        models: await catalogEntries(await registry.fetchModels(provider, signal)),
      })),

    complete: (provider, request) =>
      onSubscription(provider, async (registry) => {
        const model = await modelOf(registry, request.model);
        return completeOnClient({ model, stream: (context, call) => registry.stream(model, context, call) }, request);
      }),

    nativeSearch: (provider, request) =>
      onSubscription(provider, async (registry) => search(registry, await modelOf(registry, request.model), request)),
  };
}

async function search(
  registry: ModelRegistry,
  model: Model,
  { query, maxResults = DEFAULT_MAX_RESULTS, locale, tool, signal }: SubscriptionSearchRequest,
): Promise<SubscriptionSearchAnswer> {
  // Filled by `onWireEvent` during the stream, so it may be read only once `completeOnClient` has
  // settled.
  const output: JsonObject[] = [];
  const searching = {
    editPayload: (payload: JsonObject) => withCodexWebSearch(payload, { tool, market: locale?.market }),
    // The subscription's closing event may leave the output out, so it is gathered item by item.
    onWireEvent({ type, item }: JsonObject) {
      if (type === "response.output_item.done" && isJsonObject(item)) output.push(item);
    },
  };
  // `searching` is spread last, so its two hooks win over any of the same name in `call`.
  const { text, usage } = await completeOnClient(
    { model, stream: (context, call) => registry.stream(model, context, { ...call, ...searching }) },
    {
      messages: [{ role: "user", content: codexSearchInput(query, maxResults, locale) }],
      reasoning_effort: "low",
      signal,
    },
  );
  // The prompt merely asks the model for `maxResults` pages, so the limit is enforced here.
  return { sources: sourcesFromCodexOutput(output, maxResults), text, usage };
}
