import { waitFor } from "@quorvane-ai/kiv-util-values";
import { ModelClientError } from "./client-error.ts";
import type { Conversation } from "./conversation.ts";
import type { HttpOptions } from "./http.ts";
import type { Model } from "./model.ts";
import type { CallOptions } from "./protocol.ts";
import type { Provider } from "./provider.ts";
import type { AuthContext, Credential, CredentialStore, SignInSession } from "./sign-in/credentials.ts";
import { keyLogin } from "./sign-in/key-login.ts";
import { type AnswerStream, streamAnswer } from "./stream-answer.ts";

export interface RegistryOptions {
  readonly credentials?: CredentialStore;
  /** Where a provider's key variables are looked up when nothing is stored for it. */
  readonly auth?: AuthContext;
  readonly fetch?: typeof fetch;
}

/** A token that ends this soon might end on its way. */
const EXPIRY_MARGIN_MS = 60_000;
/** How a token endpoint says no for good. Any other failure is an outage, and says nothing about the sign-in. */
const REFUSED_GRANT = new Set<number | undefined>([400, 401]);

/** Providers, and the credentials with which their models are asked. */
export class ModelRegistry {
  private readonly providers = new Map<string, Provider>();
  private readonly credentials: CredentialStore | undefined;
  private readonly auth: AuthContext | undefined;
  private readonly http: HttpOptions;

  constructor({ credentials, auth, fetch }: RegistryOptions = {}) {
    this.credentials = credentials;
    this.auth = auth;
    this.http = { fetch };
  }

  register(provider: Provider): void {
    this.providers.set(provider.id, provider);
  }

  listModels(providerId: string): readonly Model[] {
    return this.providers.get(providerId)?.models ?? [];
  }

  getModel(providerId: string, modelId: string): Model | undefined {
    return this.listModels(providerId).find(({ id }) => id === modelId);
  }

  /** The provider's own word on its models. Those of its table when it can't be asked. */
  async fetchModels(providerId: string, signal?: AbortSignal): Promise<readonly Model[]> {
    const { fetchModels, models } = this.provider(providerId);
    if (fetchModels === undefined) return models;
    return this.withKey(providerId, signal, (key) => fetchModels(key, { ...this.http, signal }));
  }

  /** Signs in with the provider's OAuth, or asks the person for a key, and stores what comes of it. */
  async login(providerId: string, session: SignInSession, type: Credential["type"] = "oauth"): Promise<void> {
    const provider = this.provider(providerId);
    const method = type === "oauth" ? provider.oauth : keyLogin(provider);
    if (method === undefined || this.credentials === undefined) {
      throw new ModelClientError(`${provider.name} offers no sign-in here.`, "SIGN_IN_FAILED");
    }
    const grant = await method.login(session, this.http);
    await this.credentials.modify(providerId, async () => {
      // Who has cancelled or signed out meanwhile stays signed out.
      session.signal?.throwIfAborted();
      return grant;
    });
  }

  /** Whether a call without a key of its own would be sent. It asks no provider, and refreshes nothing. */
  async hasCredential(providerId: string): Promise<boolean> {
    return this.provider(providerId).apiKey?.optional === true || (await this.credentialOf(providerId)) !== undefined;
  }

  /** A key in the options wins over the stored credential, and that over the provider's variables. */
  async *stream(model: Model, conversation: Conversation, options: CallOptions = {}): AnswerStream {
    const begin = async (apiKey: string) => {
      const stream = streamAnswer(model, conversation, { ...this.http, ...options, apiKey });
      return { stream, first: await stream.next() };
    };
    const { stream, first } = await (options.apiKey === undefined
      ? this.withKey(model.provider, options.signal, begin)
      : begin(options.apiKey));
    try {
      if (first.done !== true) yield first.value;
      yield* stream;
    } finally {
      await stream.return();
    }
  }

  /** A provider may end a token before its time. Then it is refreshed, and used once more. */
  private async withKey<T>(
    providerId: string,
    signal: AbortSignal | undefined,
    use: (key: string) => Promise<T>,
  ): Promise<T> {
    let credential = await this.credentialOf(providerId);
    if (credential?.type === "oauth" && credential.expires - EXPIRY_MARGIN_MS <= Date.now()) {
      credential = await waitFor(this.refreshed(providerId, credential.access), signal);
    }
    try {
      return await use(this.keyOf(providerId, credential));
    } catch (error) {
      if (credential?.type !== "oauth" || !(error instanceof ModelClientError) || error.status !== 401) throw error;
      return use(this.keyOf(providerId, await waitFor(this.refreshed(providerId, credential.access), signal)));
    }
  }

  private async credentialOf(providerId: string): Promise<Credential | undefined> {
    const stored = await this.credentials?.read(providerId);
    if (stored?.type === "oauth" || stored?.key) return stored;
    for (const name of this.provider(providerId).apiKey?.env ?? []) {
      const key = (await this.auth?.env(name))?.trim();
      if (key) return { type: "api_key", key };
    }
    return undefined;
  }

  /** It takes no signal: a refresh that is given up halfway has spent the old token and lost the new one. */
  private async refreshed(providerId: string, staleToken: string): Promise<Credential | undefined> {
    const { name, oauth } = this.provider(providerId);
    return this.credentials?.modify(providerId, async (current) => {
      // Another call may have been first.
      if (current?.type !== "oauth" || current.access !== staleToken) return undefined;
      return oauth?.refresh(current, this.http).catch((error: unknown) => {
        if (!(error instanceof ModelClientError) || !REFUSED_GRANT.has(error.status)) throw error;
        const message = `${error.message} (the sign-in has expired). Sign in to ${name} again.`;
        throw new ModelClientError(message, "SIGN_IN_EXPIRED", { status: error.status });
      });
    });
  }

  private keyOf(providerId: string, credential: Credential | undefined): string {
    const key = credential?.type === "oauth" ? credential.access : credential?.key;
    if (key) return key;
    const { name, apiKey } = this.provider(providerId);
    if (apiKey?.optional) return "";
    const otherwise = apiKey?.env[0] === undefined ? "" : `, or set ${apiKey.env[0]}`;
    throw new ModelClientError(`Sign in to ${name} first${otherwise}.`, "NOT_SIGNED_IN");
  }

  private provider(id: string): Provider {
    const provider = this.providers.get(id);
    if (provider === undefined) throw new ModelClientError(`No provider "${id}" is registered.`, "UNKNOWN_PROVIDER");
    return provider;
  }
}
