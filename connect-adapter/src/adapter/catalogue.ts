/*
 * Lists the runtime's providers and actions and maps them to the adapter's own shapes, adding the
 * vetted Shopify reads to what the runtime reports. Listing a service's actions fills two caches,
 * which later answer lookups of single actions and the executable flag of providers. Requests for
 * the catalogue share one token, minted on first use. Cached entries don't expire: listing a
 * service again overwrites them, but doesn't remove actions that have gone.
 */
import type { SideEffectTable } from "../actions/side-effect-table.ts";
import { SHOPIFY_GRAPHQL_ACTION, SHOPIFY_READS } from "../actions/shopify-reads.ts";
import { virtualReadMeta } from "../actions/vetted-read.ts";
import { ConnectAdapterError, isConnectAdapterError } from "../port/connect-error.ts";
import type { ActionMeta, ProviderEntry } from "../port/connect.ts";
import type { RuntimeHttp } from "./runtime-http.ts";

interface RuntimeProvider {
  service: string;
  authTypes?: string[];
}

interface RuntimeAction {
  id: string;
  service: string;
  description?: string;
  inputSchema?: Record<string, unknown>;
  outputSchema?: Record<string, unknown>;
  requiredScopes?: string[];
  execution?: {
    locallyExecutable?: boolean;
    catalogOnly?: boolean;
    needsCredential?: boolean;
    requiredAuthTypes?: string[];
  };
}

interface CatalogueOptions {
  http: RuntimeHttp;
  sideEffects: SideEffectTable;
  /** The only services to offer. */
  services?: readonly string[] | undefined;
}

/** It reads the catalogue and can do nothing else, since neither this action nor this connection exists. */
const CATALOGUE_TOKEN = {
  name: "plenvaro-catalogue",
  allowedActions: ["plenvaro.catalogue_only"],
  blockedActions: ["*"],
  allowedProxies: [],
  allowedConnections: ["plenvaro-catalogue-only"],
  expiresInSeconds: 86_400,
};

const AUTH_KINDS: ReadonlyMap<string, ProviderEntry["auth"]> = new Map([
  ["oauth2", "oauth2"],
  ["api_key", "api_key"],
  ["no_auth", "no_auth"],
]);

/** The services and actions that the runtime offers. */
export class Catalogue {
  private readonly options: CatalogueOptions;
  /**
   * Holds the promise rather than the string, so that calls made while the token is being minted
   * wait for the same one.
   */
  private token: Promise<string> | undefined;
  private readonly actionById = new Map<string, ActionMeta>();
  /**
   * By service: whether at least one of its actions can run here. Filled by `actions`.
   */
  private readonly executable = new Map<string, boolean>();

  constructor(options: CatalogueOptions) {
    this.options = options;
  }

  /**
   * The flags are resolved in parallel, and one listing that fails makes the whole call fail.
   */
  async providers(): Promise<ProviderEntry[]> {
    const { services } = this.options;
    const providers = (await this.get<RuntimeProvider[]>("/v1/providers", { service: services })) ?? [];
    return Promise.all(
      providers.map(async ({ service, authTypes }) => ({
        service,
        auth: authKindOf(authTypes),
        executable: await this.resolveExecutable(service),
      })),
    );
  }

  async actions(service: string): Promise<ActionMeta[]> {
    const listed = ((await this.get<RuntimeAction[]>("/v1/actions", { service })) ?? []).map((action) =>
      this.metaOf(action),
    );
    // The reads run through the GraphQL action, so they are offered only when the runtime lists
    // it.
    const hasGraphql = service === "shopify" && listed.some(({ id }) => id === SHOPIFY_GRAPHQL_ACTION);
    const reads = hasGraphql
      ? SHOPIFY_READS.map((read) => virtualReadMeta(read, this.options.sideEffects.resolve(read.action_id)))
      : [];
    const actions = [...listed, ...reads];
    for (const action of actions) this.actionById.set(action.id, action);
    // The vetted reads count too, and they are marked as locally executable, so Shopify is
    // executable whenever they are present.
    const isExecutable = actions.some(({ execution }) => execution.locally_executable && !execution.catalog_only);
    this.executable.set(service, isExecutable);
    return actions;
  }

  async actionMeta(id: string): Promise<ActionMeta> {
    const cached = this.actionById.get(id);
    if (cached) return cached;
    // The part before the first dot is taken as the service: `shopify.ws_read_markets` lists
    // `shopify`. The vetted reads can be found only this way, as the runtime has no such ids. An
    // id with no dot, or with one at the start, is asked for singly.
    if (id.indexOf(".") > 0) {
      await this.actions(id.slice(0, id.indexOf(".")));
      return this.actionById.get(id) ?? unknownAction(id);
    }
    const action = await this.get<RuntimeAction>(`/v1/actions/${encodeURIComponent(id)}`);
    if (!action) return unknownAction(id);
    const meta = this.metaOf(action);
    this.actionById.set(id, meta);
    return meta;
  }

  private async resolveExecutable(service: string): Promise<boolean> {
    const known = this.executable.get(service);
    if (known !== undefined) return known;
    // Only services named in the options are worth a listing of their own. Any other is taken as
    // executable, which spares a request per provider when no services are set. That guess isn't
    // cached, so a later listing can still replace it.
    if (!this.options.services?.includes(service)) return true;
    await this.actions(service);
    return this.executable.get(service) ?? true;
  }

  /**
   * Flags that the runtime leaves out get defaults: without `execution`, an action is locally
   * executable, not catalogue-only, and needs no credential.
   */
  private metaOf({ id, service, description, ...action }: RuntimeAction): ActionMeta {
    const { inputSchema = {}, outputSchema, requiredScopes, execution = {} } = action;
    return {
      id,
      service,
      ...(description !== undefined && { description }),
      input_schema: inputSchema,
      side_effect: this.options.sideEffects.resolve(id),
      ...(outputSchema && { output_schema: outputSchema }),
      ...(requiredScopes && { required_scopes: [...requiredScopes] }),
      execution: {
        locally_executable: execution.locallyExecutable !== false,
        catalog_only: execution.catalogOnly === true,
        needs_credential: execution.needsCredential === true,
        required_auth_types: [...(execution.requiredAuthTypes ?? [])],
      },
    };
  }

  /** A token that the runtime no longer knows, as after its data were replaced, is minted anew once. */
  private async get<Data>(path: string, query?: Record<string, string | readonly string[] | undefined>) {
    // A closure, because the second attempt has to fetch the token again instead of reusing the
    // rejected one.
    const request = async (): Promise<Data | undefined> => {
      const runtimeToken = await this.ensureCatalogToken();
      const init = { auth: "runtime", runtimeToken, ...(query && { query }) } as const;
      return (await this.options.http.request<Data>("GET", path, init)).data;
    };
    try {
      return await request();
    } catch (error) {
      // Other failures pass straight through. The retry stands outside the try's reach, so a
      // second `unauthenticated` goes to the caller and can't loop.
      if (!isConnectAdapterError(error) || error.code !== "unauthenticated") throw error;
      this.token = undefined;
      return request();
    }
  }

  private ensureCatalogToken(): Promise<string> {
    // A failed mint is forgotten, or every later call would get the same rejected promise. Those
    // already waiting still receive the error.
    this.token ??= this.mintToken().catch((error: unknown) => {
      this.token = undefined;
      throw error;
    });
    return this.token;
  }

  private async mintToken(): Promise<string> {
    const { http } = this.options;
    return (await http.ask<{ token: string }>("POST", "/api/runtime-tokens", CATALOGUE_TOKEN)).token;
  }
}

/**
 * Only the first type counts: `["oauth2", "api_key"]` gives `oauth2`, an empty or absent list
 * `no_auth`, and a type outside the map `custom_credential`.
 */
function authKindOf(authTypes: readonly string[] = []): ProviderEntry["auth"] {
  const [first] = authTypes;
  return first === undefined ? "no_auth" : (AUTH_KINDS.get(first) ?? "custom_credential");
}

/**
 * Returns `never`, so callers can use it as the right side of `??` and keep a plain `ActionMeta`
 * type.
 */
function unknownAction(action: string): never {
  throw new ConnectAdapterError("not_found", `未知 Action：${action}`, { action });
}
