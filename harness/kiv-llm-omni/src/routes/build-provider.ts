/*
 * Merges what a person configured for a route with the catalog's provider of the same id into the
 * provider that the client takes. A fault in the route's protocol, address or switches throws at
 * once, since its models share them. The models are then built one by one from those shared
 * values, and a fault in one is kept under its id, so the others stay usable.
 */
import type { Model, ProtocolId, Provider } from "@quorvane-ai/kiv-llm-client";
import { catalog, supportedProtocols } from "../client.ts";
import type { ModelSettings, ProviderSettings } from "../config.ts";
import { baseUrlFault, isTemplate } from "./base-url.ts";
import { assertOfferedCompatFields, ConfigFault, resolveModelCompat } from "./compat.ts";

/** What is taken to be true of a model that the catalog doesn't know. */
const UNKNOWN_MODEL = { input: ["text"], reasoning: false, contextWindow: 128_000, maxTokens: 16_384 } as const;

export interface BuiltProvider {
  readonly provider: Provider;
  /** Why a configured model isn't among the provider's, by model id. */
  readonly modelErrors: ReadonlyMap<string, string>;
}

/** A route as configured, and the catalog's provider of its id. */
export interface RouteSource {
  readonly id: string;
  readonly displayName: string;
  readonly settings: ProviderSettings;
  readonly installed: Provider | undefined;
}

interface Endpoint {
  readonly api: ProtocolId;
  readonly baseUrl: string;
}

/** The route as the client takes it. Throws a `ConfigFault` when none of its models could be called. */
export function buildProvider(route: RouteSource): BuiltProvider {
  const { id, displayName, settings, installed } = route;
  const site = `llm-omni: provider "${id}"`;
  const api = servedProtocol(site, settings.api || installed?.models[0]?.api);
  // Has to come before the general address check, which would refuse the same gap with advice to
  // set baseURL.
  if (id === catalog().SUBSCRIPTION_PROVIDER_ID && !settings.baseURL && !installed?.baseUrl) {
    throw new ConfigFault(`${site} has no address; set llm-omni.subscription, which its sign-in needs too`);
  }
  const baseUrl = checkedBaseUrl(site, settings.baseURL || installed?.baseUrl);
  assertOfferedCompatFields(site, settings.compat ?? {});
  // An empty list counts as none given. The catalog's models are then taken by id alone, and
  // `buildModel` looks up the rest.
  const entries = settings.models?.length ? settings.models : installed?.models.map((model) => ({ id: model.id }));
  if (entries === undefined) throw new ConfigFault(`${site} has no models; list them under models, each with its id`);

  const models = new Map<string, Model>();
  const modelErrors = new Map<string, string>();
  for (const entry of entries) {
    try {
      // `delete` answers true only if the id already has a model, so a repeated id loses its first
      // model as well. For a, b, a the third entry removes a and records the error, which leaves
      // b. A further a finds nothing to delete, and the next line keeps it out because its error
      // stands.
      if (models.delete(entry.id)) throw new ConfigFault(`${site} lists model "${entry.id}" twice`);
      if (!modelErrors.has(entry.id)) models.set(entry.id, buildModel(route, { api, baseUrl }, entry));
    } catch (error) {
      // Only a mistake in the configuration may be pinned on a model; other errors go on to the
      // caller.
      if (!(error instanceof ConfigFault)) throw error;
      modelErrors.set(entry.id, error.message);
    }
  }
  // An endpoint that the catalog doesn't know may be a server of the person's own, which asks for no key.
  const { oauth, apiKey } = installed ?? { apiKey: { name: "API key", env: [], offersLogin: false, optional: true } };
  return { provider: { id, name: displayName, baseUrl, oauth, apiKey, models: [...models.values()] }, modelErrors };
}

function buildModel(
  { id: provider, settings, installed }: RouteSource,
  endpoint: Endpoint,
  entry: Pick<ModelSettings, "id"> & Partial<ModelSettings>,
): Model {
  const { id } = entry;
  const site = `llm-omni: provider "${provider}" model "${id}"`;
  const api = servedProtocol(site, entry.api || endpoint.api);
  assertOfferedCompatFields(site, entry.compat ?? {});
  const base = installed?.models.find((model) => model.id === id);
  // `base` stays apart from `known` because the name, thinking levels and switches have no assumed
  // value. An entry with just the id "x" that the catalog doesn't know is named "x", takes text,
  // doesn't reason and gets 128,000 and 16,384 tokens.
  const known = base ?? UNKNOWN_MODEL;
  return {
    id,
    name: entry.name || base?.name || id,
    api,
    provider,
    baseUrl: endpoint.baseUrl,
    input: entry.input?.length ? entry.input : known.input,
    reasoning: entry.reasoning ?? known.reasoning,
    thinkingLevels: entry.thinkingLevels?.length ? entry.thinkingLevels : base?.thinkingLevels,
    contextWindow: entry.contextWindow ?? known.contextWindow,
    maxTokens: entry.maxTokens ?? known.maxTokens,
    compat: resolveModelCompat({ id, api }, base, settings.compat ?? {}, entry.compat ?? {}),
  };
}

/**
 * A missing api ends in the same fault as an unknown one.
 */
function servedProtocol(site: string, api = ""): ProtocolId {
  if (catalog().isProtocolId(api)) return api;
  const served = supportedProtocols().join(", ");
  throw new ConfigFault(`${site} names api "${api}", which this build cannot serve; supported protocols are ${served}`);
}

function checkedBaseUrl(site: string, baseUrl: string | undefined): string {
  // A pattern can't be called as it stands, so it counts as no address and serves as the example
  // in the message.
  if (!baseUrl || isTemplate(baseUrl)) {
    throw new ConfigFault(`${site} has no address; set its baseURL${baseUrl ? `, such as ${baseUrl}` : ""}`);
  }
  const fault = baseUrlFault(baseUrl);
  if (fault !== undefined) throw new ConfigFault(`${site} baseURL ${fault}`);
  return baseUrl;
}
