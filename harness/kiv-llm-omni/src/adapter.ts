/*
 * Turns a provider and a model name into a prepared call, a model list or an image target,
 * following the configured profiles. A snapshot pairs one state of the profiles with a registry
 * built from it; a call takes it once and passes it on, so a change of configuration halfway
 * cannot mix two states. Keys are looked up only when a call or a listing needs them: under the
 * variable that the route names, or else through the client's own credentials.
 */
import { requestImageTarget } from "@quorvane-ai/kiv-attachment";
import {
  assertUsableApiKey,
  type CallOptions,
  type ImageReference,
  type ImageRequestTarget,
  LlmError,
  type ModelAdapter,
  type ModelInfo,
  type PreparedCall,
  type ProviderInfo,
  type RetryPolicy,
} from "@quorvane-ai/kiv-llm";
import type { Model, ModelRegistry } from "@quorvane-ai/kiv-llm-client";
import type { Context } from "@quorvane-ai/trellon";
import type { CallRoute } from "./call/stream-call.ts";
import { client } from "./client.ts";
import { ConfigFault } from "./routes/compat.ts";
import { listedFacts, modelFacts } from "./routes/model-facts.ts";
import type { Profile, Profiles } from "./routes/profiles.ts";
import { type AuthContext, authContextFrom } from "./setup/auth-context.ts";
import { credentialStore } from "./setup/credential-store.ts";

/** One state of the configuration. Whoever has taken it finishes with it. */
export interface Snapshot {
  readonly profiles: Profiles;
  readonly registry: ModelRegistry;
}

/** Serves the configured routes through the multi-provider client. */
export class OmniAdapter implements ModelAdapter {
  private readonly ctx: Context;
  private readonly profiles: () => Profiles;
  private readonly auth: AuthContext;
  private snapshot: Snapshot | undefined;

  constructor(ctx: Context, profiles: () => Profiles) {
    this.ctx = ctx;
    this.profiles = profiles;
    this.auth = authContextFrom(ctx);
  }

  providerInfo(provider: string): ProviderInfo {
    return { id: provider, name: profileIn(this.profiles(), provider).displayName };
  }

  providerRetryPolicy(provider: string): RetryPolicy {
    return profileIn(this.profiles(), provider).settings.retryPolicy;
  }

  async prepareCall(provider: string, model: string): Promise<PreparedCall> {
    const snapshot = this.current();
    const { settings } = profileIn(snapshot.profiles, provider);
    const route: CallRoute = {
      settings,
      registry: snapshot.registry,
      model: this.modelOf(snapshot, provider, model),
      // Deferred until streamCall asks for it, so a missing key does not stop the preparation. An
      // unknown model does, since modelOf runs at once.
      apiKey: () => this.apiKeyOf(snapshot, provider),
      imageTarget: (image) => imageTargetOf(settings, image),
    };
    // Loaded on the first call; the import of CallRoute above is type-only and loads nothing at
    // run time.
    const { streamCall } = await import("./call/stream-call.ts");
    return {
      model: this.modelInfo(snapshot, provider, model),
      stream: (options: CallOptions) => streamCall(this.ctx, route, options),
    };
  }

  /** Without a credential no model can be called: there is nothing to choose from. */
  async listModels(provider: string): Promise<readonly ModelInfo[]> {
    const snapshot = this.current();
    try {
      // Only the outcome counts, the key itself is dropped. A missing credential gives an empty
      // list, and any other error reaches the caller.
      await this.apiKeyOf(snapshot, provider);
    } catch (error) {
      if (error instanceof LlmError && error.code === "MISSING_CREDENTIAL") return [];
      throw error;
    }
    return snapshot.registry.listModels(provider).map(listedFacts);
  }

  imageRequestTarget(provider: string, model: string, image: ImageReference): ImageRequestTarget {
    const snapshot = this.current();
    // Called for its errors alone: an unknown or misconfigured model must not get a target.
    this.modelOf(snapshot, provider, model);
    return imageTargetOf(profileIn(snapshot.profiles, provider).settings, image);
  }

  imageRequestPricing(): undefined {
    return undefined;
  }

  current(): Snapshot {
    const profiles = this.profiles();
    // Compared by identity. The source has to return the same object while nothing has changed, or
    // each call builds a new registry, and a new object after a change, as edits in place go
    // unnoticed.
    if (this.snapshot?.profiles === profiles) return this.snapshot;
    // The parentheses make new apply to the class; without them it would apply to client.
    const registry = new (client().ModelRegistry)({
      credentials: credentialStore(this.ctx),
      auth: { env: (name) => this.keyIn(name) },
    });
    for (const { provider } of profiles.values()) {
      // A profile without a provider is left out, and modelOf then throws its recorded fault or
      // UNKNOWN_MODEL.
      if (provider !== undefined) registry.register(provider);
    }
    this.snapshot = { profiles, registry };
    return this.snapshot;
  }

  modelOf({ profiles, registry }: Snapshot, provider: string, model: string): Model {
    const { error, modelErrors } = profileIn(profiles, provider);
    // The model's own fault goes before the provider's, and both before the lookup, so that a
    // configuration error is not reported as an unknown model.
    const fault = modelErrors.get(model) ?? error;
    if (fault !== undefined) throw new ConfigFault(fault);
    const found = registry.getModel(provider, model);
    if (found !== undefined) return found;
    throw new LlmError(`omni provider "${provider}" has no configured model "${model}"`, "UNKNOWN_MODEL");
  }

  modelInfo(snapshot: Snapshot, provider: string, model: string): ModelInfo {
    return modelFacts(this.modelOf(snapshot, provider, model), profileIn(snapshot.profiles, provider).settings);
  }

  /** The key that the route names. Nothing when it names none and the client has a sign-in or the provider's variable. */
  private async apiKeyOf({ profiles, registry }: Snapshot, id: string): Promise<string | undefined> {
    const { settings, provider } = profileIn(profiles, id);
    const { apiKeyEnv } = settings;
    const key = apiKeyEnv ? await this.keyIn(apiKeyEnv) : undefined;
    if (key !== undefined) return key;
    // A route that names a variable must find its key there: if that is empty, the call fails even
    // when a sign-in exists. The undefined returned here is no error but leaves the choice of
    // credential to the client.
    if (!apiKeyEnv && provider !== undefined && (await registry.hasCredential(id))) return undefined;
    // The advice names the route's own variable, else the first of the provider's. With neither,
    // signing in is the only advice left.
    const variable = apiKeyEnv || provider?.apiKey?.env[0];
    const advice = variable
      ? `has no API key; export ${variable} before the harness starts, or store it as a credential of that name`
      : "has no credential; sign in to it first";
    throw new LlmError(`llm-omni: provider "${id}" ${advice}`, "MISSING_CREDENTIAL");
  }

  /** An empty variable is the usual way to say that there is no key. */
  private async keyIn(name: string): Promise<string | undefined> {
    const value = await this.auth.env(name);
    return value ? assertUsableApiKey(value, "llm-omni", name) : undefined;
  }
}

function profileIn(profiles: Profiles, provider: string): Profile {
  const profile = profiles.get(provider);
  if (profile !== undefined) return profile;
  throw new LlmError(`omni has no provider "${provider}"; add it to llm-omni.providers`, "NO_ADAPTER");
}

function imageTargetOf(settings: Profile["settings"], image: ImageReference): ImageRequestTarget {
  const { requestImagePixelBudget: maxPixels, requestImageMaxBytes: maxBytes } = settings;
  return requestImageTarget(image, { maxPixels, maxBytes });
}
