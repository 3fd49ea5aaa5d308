/*
 * Makes the gateway's providers for the models of a selection. The constructor builds them all
 * through providerOf, which picks the wire by the kind of source. The two Quorvane kinds also get
 * a listing of models where their address is official, and this listing can gate the calls.
 * Listings are shared by the models of one source and the upload index by all Messages providers
 * of the object, so dispose ends the listings for all of them at once.
 */
import {
  anthropicCompatibleProvider,
  type EndpointOptions,
  memoryUploadIndex,
  type ModelProvider,
  openaiCompatibleProvider,
  QuorvaneAccountModelCatalog,
  QuorvaneApiKeyModelCatalog,
  quorvaneMessagesProvider,
  type QuorvaneModelCatalog,
  withListedModelGate,
} from "@plenvaro/model-gateway";
import type { Brand } from "../../assembly/brand.ts";
import type { Subscription } from "../subscription/subscription.ts";
import { callerHeadersOf } from "./cloud-source.ts";
import { isOfficialOrigin, officialMessagesUrl, quorvaneUsesMessages } from "./environment-source.ts";
import { refOf, type Selection, type UsableSource } from "./selection.ts";
import { subscriptionProvider } from "./subscription-source.ts";

/**
 * The providers of one selection, one for each offered model. Each keeps the key that it was made with: a call that is
 * being retried must not take a source's new key to its old address.
 */
export class SourceProviders {
  readonly all: ModelProvider[];
  private readonly brand: Brand;
  private readonly subscription: Subscription;
  /**
   * By source id. An undefined entry is kept as well, so a source that gets no listing is examined
   * only once.
   */
  private readonly catalogs = new Map<string, QuorvaneModelCatalog | undefined>();
  private readonly uploads = memoryUploadIndex();

  constructor(brand: Brand, selection: Selection, subscription: Subscription) {
    this.brand = brand;
    this.subscription = subscription;
    // Has to come last: providerOf reads `brand` and `subscription`. The two fields with initial
    // values are already there when the constructor's body runs.
    this.all = selection.sources.flatMap((source) =>
      selection.selectedModels(source).map((model) => this.providerOf(source, model)),
    );
  }

  providerOf(source: UsableSource, model: string): ModelProvider {
    const ref = refOf(source, model);
    switch (source.kind) {
      case "openai-codex":
        // Passed as a function, so the person isn't fixed when the provider is made.
        return subscriptionProvider(this.subscription, ref, () => this.brand.anchor()?.person_id);
      case "anthropic_compatible":
        return anthropicCompatibleProvider({ ref, baseUrl: source.base_url, apiKey: () => source.key });
      case "quorvane":
      case "quorvane_account": {
        // All models of one source share this listing, instead of each of them making its own.
        const catalog = this.catalogs.getOrInsertComputed(source.id, () => this.catalogOf(source));
        const provider = this.quorvaneProvider(source, model, catalog);
        // Without a listing there is nothing to check a model against, so the provider is used
        // ungated.
        return catalog ? withListedModelGate(provider, catalog, model) : provider;
      }
      case "openai_compatible":
      case "plenvaro_cloud": {
        const { embedding_model: embeddingModel, transcription_model: transcriptionModel } = source;
        return openaiCompatibleProvider({
          ref,
          ...bearerEndpoint(source),
          ...callerHeadersOf(source),
          embeddingModel,
          transcriptionModel,
        });
      }
    }
  }

  /** Ends the listings that are being fetched. */
  dispose(): void {
    // Entries without a listing are in the map too, hence the `?.`.
    for (const catalog of this.catalogs.values()) catalog?.dispose();
  }

  private quorvaneProvider(
    source: UsableSource,
    model: string,
    catalog: QuorvaneModelCatalog | undefined,
  ): ModelProvider {
    const { env } = this.brand.server;
    // The one upload index goes to each Messages provider made here, whichever source it belongs
    // to.
    const shared = { ref: refOf(source, model), catalog, uploads: this.uploads };
    if (source.kind === "quorvane_account") {
      return quorvaneMessagesProvider({
        ...shared,
        baseUrl: source.base_url,
        credential: () => ({ kind: "account", token: source.key }),
      });
    }
    // The source's own address is the chat one, so on this path it is left aside for the official
    // Messages address.
    if (quorvaneUsesMessages(source, env)) {
      return quorvaneMessagesProvider({
        ...shared,
        baseUrl: officialMessagesUrl(env),
        credential: () => ({ kind: "api-key", key: source.key }),
      });
    }
    // With a listener for the balance, an empty one is told in the maker's own words. The error itself says all.
    return openaiCompatibleProvider({
      ref: shared.ref,
      ...bearerEndpoint(source),
      quorvaneBalance: { onBalance: () => undefined },
    });
  }

  /** Nothing for a relay: its key is not for the maker's listing. */
  private catalogOf({ id, kind, base_url, key }: UsableSource): QuorvaneModelCatalog | undefined {
    const { env, report } = this.brand.server;
    // The kind alone isn't enough, since a quorvane source can carry any address. The origin
    // decides.
    if (!isOfficialOrigin(base_url, env)) return undefined;
    const options = {
      baseUrl: officialMessagesUrl(env),
      onProblem: (message: string) => report(`The listing of the model source "${id}"`, message),
    };
    // The two kinds prove themselves differently, by an account token or by an API key, though
    // both are stored in `key`.
    return kind === "quorvane_account"
      ? new QuorvaneAccountModelCatalog({ ...options, resolveToken: () => key })
      : new QuorvaneApiKeyModelCatalog({ ...options, apiKey: () => key });
  }
}

/**
 * The shared connection of the sources that send their key as a bearer token. A `fetch` of the
 * source's own is handed on only if there is one, so the option is otherwise absent and not
 * undefined.
 */
export function bearerEndpoint({ kind, base_url, key, fetch }: UsableSource): EndpointOptions {
  return {
    baseUrl: base_url,
    authHeaders: () => ({ authorization: `Bearer ${key}` }),
    cloudErrors: kind === "plenvaro_cloud",
    ...(fetch && { fetch }),
  };
}
