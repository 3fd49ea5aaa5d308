/*
 * Keeps one registry of search providers and one of fetch providers, and passes each request to a
 * single provider from the matching one. The provider is chosen anew on each call, by the
 * configured id or else by being the only available one, so registrations and availability may
 * change in between. A registration is an effect of a context, and both its start and its end are
 * announced to listeners. When no provider can be chosen, the call fails with a `WebError` and
 * nothing is sent.
 */
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import { type Context, Service } from "@quorvane-ai/trellon";
import type {
  WebFetchProvider,
  WebFetchRequest,
  WebFetchResult,
  WebProvider,
  WebSearchProvider,
  WebSearchRequest,
  WebSearchResult,
} from "./records.ts";
import { WebError } from "./web-error.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    web: WebRuntime;
  }
  interface Events {
    /** A search or fetch provider has come or gone. */
    "web/providers-changed"(): void;
  }
}

const Config = Schema.object({
  searchProvider: Schema.string().description("The id of the provider that searches. By default the only usable one."),
  fetchProvider: Schema.string().description(
    "The id of the provider that reads pages. By default the only usable one.",
  ),
}).default({});

/** Where the providers of web search and web fetch meet their users. A provider leaves with the plugin that added it. */
export class WebRuntime extends Service {
  static readonly Config = Config;

  private readonly config: Resolved<typeof Config>;
  private readonly searchProviders = new Map<string, WebSearchProvider>();
  private readonly fetchProviders = new Map<string, WebFetchProvider>();

  constructor(ctx: Context, config: Resolved<typeof Config>) {
    super(ctx, "web");
    this.config = config;
  }

  registerSearchProvider(provider: WebSearchProvider): () => void {
    return this.register(this.searchProviders, provider);
  }

  registerFetchProvider(provider: WebFetchProvider): () => void {
    return this.register(this.fetchProviders, provider);
  }

  /**
   * Being `async`, it turns a failed choice, which throws at once, into a rejected promise.
   */
  async search(request: WebSearchRequest, signal: AbortSignal): Promise<WebSearchResult> {
    return choose(this.searchProviders, this.config.searchProvider).search(request, signal);
  }

  async fetch(request: WebFetchRequest, signal: AbortSignal): Promise<WebFetchResult> {
    return choose(this.fetchProviders, this.config.fetchProvider).fetch(request, signal);
  }

  private register<Provider extends WebProvider>(providers: Map<string, Provider>, provider: Provider): () => void {
    const { ctx } = this;
    const { id } = provider;
    // Without this check a second provider would replace the first, and the cleanup of either
    // would then remove the other. The two kinds have separate maps, so one id may stand in both.
    if (providers.has(id)) {
      throw new WebError(`a web provider with id "${id}" is already registered`, "WEB_DUPLICATE_PROVIDER");
    }
    // The cleanup also runs when the context ends, even if the caller has dropped the returned
    // function. Both announcements come after the map has changed, so a listener sees the new
    // state.
    const dispose = ctx.effect(() => {
      providers.set(id, provider);
      announceChange(ctx);
      return () => {
        providers.delete(id);
        announceChange(ctx);
      };
    }, "web.registerProvider()");
    return () => void dispose();
  }
}

/** The change is made already: a listener that fails can neither undo it nor keep it from the others. */
function announceChange({ events, logger }: Context): void {
  for (const listener of events.dispatch("emit", ["web/providers-changed"])) {
    // `Promise.try` turns a listener's immediate throw into a rejection, so the loop goes on.
    // Nothing is awaited: registering doesn't wait for slow listeners.
    Promise.try(listener).catch((error: unknown) => {
      logger.warn("web: a listener of web/providers-changed failed:", error);
    });
  }
}

function choose<Provider extends WebProvider>(providers: Map<string, Provider>, id?: string | null): Provider {
  // An empty id counts as none, just like null or undefined.
  return id ? configuredProvider(providers, id) : onlyUsableProvider(providers);
}

/** No other provider stands in: a query goes only where the person wanted it to go. */
function configuredProvider<Provider extends WebProvider>(providers: Map<string, Provider>, id: string): Provider {
  const provider = providers.get(id);
  if (provider === undefined) {
    throw new WebError(`configured web provider "${id}" is not registered`, "WEB_PROVIDER_CONFIGURED_MISSING");
  }
  if (provider.available()) return provider;
  throw new WebError(
    `configured web provider "${id}" is registered but unavailable`,
    "WEB_PROVIDER_CONFIGURED_UNAVAILABLE",
  );
}

function onlyUsableProvider<Provider extends WebProvider>(providers: Map<string, Provider>): Provider {
  // Unavailable providers are dropped before counting: of "off" and "x" only "x" is left and
  // serves, while "x" and "z" together are refused rather than decided by order of registration.
  const usable = [...providers.values()].filter((provider) => provider.available());
  const [first] = usable;
  if (first === undefined) throw new WebError("no usable web provider is registered", "WEB_PROVIDER_UNAVAILABLE");
  if (usable.length === 1) return first;
  throw new WebError(
    `multiple usable web providers are registered (${usable.map(({ id }) => id).join(", ")}); configure one explicitly`,
    "WEB_PROVIDER_AMBIGUOUS",
  );
}
