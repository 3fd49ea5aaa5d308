import { markRemote, Remote, RemoteError, RendixRemoteService } from "@quorvane-ai/kiv-rendix-protocol";
import type { Context } from "@quorvane-ai/trellon";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import type { ImageRequestPricing, ImageRequestTarget, ModelAdapter, ProviderInfo } from "./adapter.ts";
import { answerOf } from "./answer.ts";
import type { CallConfig } from "./call-config.ts";
import type { CallOptions } from "./call-options.ts";
import { type ConfigurableProvider, detachDirectoryEntry } from "./configurable-provider.ts";
import type { FileReference, ImageReference } from "./content-block.ts";
import { errorChain } from "./error-chain.ts";
import type { ResolveFilePath } from "./file-handle.ts";
import { LlmError } from "./llm-error.ts";
import type { DiscoveredModel, DiscoverModels, DiscoveryRequest } from "./model-discovery.ts";
import type { ModelInfo } from "./model-info.ts";
import { projectRequest, withoutForeignReplayState } from "./request-projection.ts";
import { resolveCallWithInfo, type ResolvedCall } from "./resolve-call.ts";
import type { RetryPolicy } from "./retry-policy.ts";
import { RouteTable } from "./route-table.ts";
import type { StreamChunk } from "./stream-chunk.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    llm: LlmRuntime;
  }
  interface Events {
    /** The set of routes changed. */
    "llm/adapters-updated"(): void;
    /** The models that a route lists changed. Its adapter says so. */
    "llm/models-updated"(provider: string): void;
  }
}

declare module "@quorvane-ai/kiv-rendix-protocol" {
  interface RemoteErrorDetails {
    "llm/model-discovery-rejected": { settingsNs: string; baseURL?: string };
  }
}

/** Withdraws the adapter's routes when it is called. */
export interface AdapterRegistration {
  (): Promise<void>;
  /** Serves these routes from now on, in one step. */
  replace(providers: readonly string[]): void;
}

/** What the attachment service offers here. Its package is above this one. */
interface StoredFiles {
  filePath(file: FileReference): string;
}

/** The way to every model: callers name a route and a model, and the runtime finds the adapter. */
export class LlmRuntime extends RendixRemoteService {
  static {
    markRemote(LlmRuntime, { remoteDiscoverModels: Remote() });
  }

  private readonly routes = new RouteTable();
  private readonly discoveries = new Map<string, DiscoverModels>();
  private readonly directories = new Set<() => readonly ConfigurableProvider[]>();

  constructor(ctx: Context) {
    super(ctx, "llm");
  }

  registerAdapter(providers: readonly string[], adapter: ModelAdapter): AdapterRegistration {
    const owned = new Set<string>();
    let isReleased = false;
    const serve = (next: readonly string[]): void => {
      this.routes.commitRoutes(owned, this.routes.prepareRoutes(next, adapter, owned));
      this.emitAdaptersUpdated();
    };

    const withdraw = this.ctx.effect(() => {
      if (providers.length === 0) {
        throw new LlmError("an adapter must register at least one provider", "INVALID_ADAPTER");
      }
      serve(providers);
      return () => {
        isReleased = true;
        this.routes.commitRoutes(owned, []);
        this.emitAdaptersUpdated();
      };
    }, "llm.registerAdapter()");

    return Object.assign(() => withdraw(), {
      replace: (next: readonly string[]): void => {
        if (isReleased) {
          throw new LlmError("a disposed adapter registration cannot replace its routes", "REGISTRATION_DISPOSED");
        }
        serve(next);
      },
    });
  }

  /** `list` is asked each time, so that the directory follows the provider's configuration. */
  registerConfigurableProviders(list: () => readonly ConfigurableProvider[]): () => Promise<void> {
    return this.ctx.effect(() => {
      this.directories.add(list);
      return () => this.directories.delete(list);
    }, "llm.registerConfigurableProviders()");
  }

  /** Goes by settings namespace, because a provider that is only being added has no route yet. */
  registerModelDiscovery(settingsNs: string, discover: DiscoverModels): () => Promise<void> {
    return this.ctx.effect(() => {
      if (settingsNs === "") {
        throw new LlmError("model discovery needs a non-empty settings namespace", "INVALID_DISCOVERY");
      }
      if (this.discoveries.has(settingsNs)) {
        throw new LlmError(`model discovery for "${settingsNs}" is already registered`, "DUPLICATE_DISCOVERY");
      }
      this.discoveries.set(settingsNs, discover);
      return () => this.discoveries.delete(settingsNs);
    }, "llm.registerModelDiscovery()");
  }

  async discoverModels(
    settingsNs: string,
    request: DiscoveryRequest,
    signal?: AbortSignal,
  ): Promise<readonly DiscoveredModel[]> {
    const discover = this.discoveries.get(settingsNs);
    if (discover === undefined) {
      throw new LlmError(`no model discovery is registered for "${settingsNs}"`, "NO_DISCOVERY");
    }
    return discover(request, signal);
  }

  async remoteDiscoverModels(
    settingsNs: string,
    request: DiscoveryRequest,
    signal?: AbortSignal,
  ): Promise<readonly DiscoveredModel[]> {
    try {
      return await this.discoverModels(settingsNs, request, signal);
    } catch (error) {
      const message = Error.isError(error) ? error.message : errorChain(error);
      const { baseURL } = request;
      const details = baseURL === undefined ? { settingsNs } : { settingsNs, baseURL };
      throw new RemoteError("llm/model-discovery-rejected", message, details, { cause: error });
    }
  }

  /** In the order of registration. */
  listProviders(): ProviderInfo[] {
    return this.routes.all().map(({ provider }) => ({ ...provider }));
  }

  async listModels(provider: string): Promise<readonly ModelInfo[]> {
    return this.routes.get(provider).adapter.listModels(provider);
  }

  listConfigurableProviders(): ConfigurableProvider[] {
    return [...this.directories].flatMap((list) => list().map(detachDirectoryEntry));
  }

  /** None when nobody serves the route any more. */
  retryPolicy(provider: string): RetryPolicy | undefined {
    return this.routes.find(provider)?.retryPolicy;
  }

  async resolveModelInfo(provider: string, model: string, signal?: AbortSignal): Promise<ModelInfo> {
    signal?.throwIfAborted();
    const { adapter } = this.routes.get(provider);
    return (await waitFor(adapter.prepareCall(provider, model, signal), signal)).model;
  }

  async resolveCallConfig(config: CallConfig, signal?: AbortSignal): Promise<CallConfig> {
    return resolveCallWithInfo(config, await this.resolveModelInfo(config.provider, config.model, signal)).config;
  }

  resolveCallWithInfo(config: CallConfig, info: ModelInfo): ResolvedCall {
    return resolveCallWithInfo(config, info);
  }

  imageRequestTarget(provider: string, model: string, image: ImageReference): ImageRequestTarget {
    return this.routes.get(provider).adapter.imageRequestTarget(provider, model, image);
  }

  /** None when nobody serves the route any more, or its images have no price of their own. */
  imageRequestPricing(provider: string, model: string): ImageRequestPricing | undefined {
    return this.routes.find(provider)?.adapter.imageRequestPricing(provider, model);
  }

  /** Never throws: a failure is the reason of the `finish` that ends every answer. */
  stream(options: CallOptions): AsyncGenerator<StreamChunk, void, undefined> {
    const { provider, model, signal } = options;
    return answerOf(async () => {
      const { adapter } = this.routes.get(provider);
      const call = await adapter.prepareCall(provider, model, signal);
      const { config } = resolveCallWithInfo(options, call.model);
      return call.stream(this.forAdapter(projectRequest(config, call.model, this.filePath), adapter));
    }, signal);
  }

  /** The request without the replay state of other adapters. */
  forAdapter(options: CallOptions, adapter: ModelAdapter): CallOptions {
    return withoutForeignReplayState(options, (provider) => this.routes.find(provider)?.adapter === adapter);
  }

  /** Where tools can read an uploaded file. */
  private readonly filePath: ResolveFilePath = (file) => {
    const attachments = this.ctx.get("attachments" as string) as StoredFiles | undefined;
    try {
      return attachments?.filePath(file);
    } catch {
      // The reference is malformed. That must not end every later request of its conversation.
      return undefined;
    }
  };

  /** The routes have changed already: a listener that fails can neither undo that nor keep it from the others. */
  private emitAdaptersUpdated(): void {
    const warn = (error: unknown): void => {
      this.ctx.logger.warn("a listener of llm/adapters-updated failed: %s", errorChain(error));
    };
    try {
      for (const listener of this.ctx.events.dispatch("emit", ["llm/adapters-updated"])) {
        Promise.try(listener).catch(warn);
      }
    } catch (error) {
      warn(error);
    }
  }
}
