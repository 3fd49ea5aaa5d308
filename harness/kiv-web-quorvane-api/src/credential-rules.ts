/*
 * Turns the plugin's settings, and the model providers that run in the context, into an ordered
 * list of credential sources, each tied to one address. The caller hands that list to the
 * authentication code, so order decides what pays. Settings that fail to resolve become a source
 * that carries its own message instead of an exception, and so keep their place in the order.
 */
import { credentialRef } from "@quorvane-ai/kiv-credentials";
import { launchEnvironmentOf } from "@quorvane-ai/kiv-launch-environment";
import { errorChain } from "@quorvane-ai/kiv-llm";
import {
  DEFAULT_API_KEY_REF,
  DEFAULT_BASE_URL,
  resolveAccountOptions,
  resolveAdapterOptions,
} from "@quorvane-ai/kiv-llm-quorvane";
import { type Context, FiberState } from "@quorvane-ai/trellon";
import type {} from "@quorvane-ai/trellon-plugin-loader";
import { ACCOUNT_PROVIDER, accountSource, type CredentialSource, storedKey } from "./auth/credential-source.ts";
import type { WebApiConfig } from "./plugin.ts";

/**
 * Both names are plain text in messages to the user, so they have to change together with the
 * plugin's name and its Config fields.
 */
export const URL_SETTING = "web-quorvane-api.searchBaseURL";
export const KEY_SETTING = "web-quorvane-api.searchApiKeyEnv";

const OFFICIAL_PROVIDER = "quorvane-official";
/**
 * The keys are the providers that routeSettings accepts, and each value is the package that must
 * run under that id.
 */
const PACKAGES = {
  [OFFICIAL_PROVIDER]: "@quorvane-ai/kiv-llm-quorvane-api-key",
  [ACCOUNT_PROVIDER]: "@quorvane-ai/kiv-llm-quorvane-account",
};

/** Where a search of a conversation on `llmProvider` looks for its credential, in order. */
export function credentialSources(ctx: Context, config: WebApiConfig, llmProvider?: string): CredentialSource[] {
  // A list of one, so a missing key here ends the search instead of falling back to the
  // conversation's credential.
  if (config.searchBaseURL) return [ownSource(ctx, config.searchBaseURL, config)];
  const official = officialSource(ctx, config);
  if (config.searchApiKeyEnv || config.credential === "api-key") return [official];

  const accountSettings = routeSettings(ctx, ACCOUNT_PROVIDER);
  // Without a running account provider the address comes from empty settings and the launch
  // environment, so a sign-in can still pay.
  const account = signedInSource(ctx, accountSettings ?? {});
  if (config.credential === "account") return [account];
  // An account conversation whose provider settings can't be found uses the API key alone. With no
  // known provider, the last line gives the key first and then the account.
  if (llmProvider === ACCOUNT_PROVIDER) return accountSettings === undefined ? [official] : [account, official];
  return llmProvider === OFFICIAL_PROVIDER ? [official] : [official, account];
}

/** The conversation's credential belongs to its own provider, and never goes to another address. */
function ownSource(ctx: Context, baseURL: string, { searchApiKeyEnv }: WebApiConfig): CredentialSource {
  if (searchApiKeyEnv) return { kind: "api-key", baseURL, key: storedKey(ctx, credentialRef(searchApiKeyEnv)) };
  return {
    kind: "misconfigured",
    message: `Quorvane search has an endpoint of its own in ${URL_SETTING}, but no key for it. Search did not send the request. Guide the user to set ${KEY_SETTING} to the credential reference of its API key.`,
  };
}

function officialSource(ctx: Context, { searchApiKeyEnv }: WebApiConfig): CredentialSource {
  const settings = routeSettings(ctx, OFFICIAL_PROVIDER);
  try {
    // A provider that isn't running leaves the default address, which assertRealEndpoint refuses
    // before anything is sent.
    const { baseURL, apiKeyEnv } = settings
      ? resolveAdapterOptions(settings, launchEnvironmentOf(ctx))
      : { baseURL: DEFAULT_BASE_URL, apiKeyEnv: DEFAULT_API_KEY_REF };
    // A key for search alone replaces the reference but not the address, which stays that of the
    // official provider.
    const ref = searchApiKeyEnv ? credentialRef(searchApiKeyEnv) : apiKeyEnv;
    return { kind: "api-key", baseURL: new URL(baseURL).origin, key: storedKey(ctx, ref) };
  } catch (error) {
    return misconfigured("that provider's API key", "Quorvane API-key model provider", error);
  }
}

function signedInSource(ctx: Context, settings: object): CredentialSource {
  try {
    const { baseURL } = resolveAccountOptions(settings, launchEnvironmentOf(ctx)).protocol;
    // The origin drops any path: a base ending in /v1 still leads to /web/search at the root of
    // the host.
    return accountSource(ctx, new URL(baseURL).origin);
  } catch (error) {
    return misconfigured("the Quorvane account sign-in", "Quorvane account model provider", error);
  }
}

function misconfigured(credential: string, provider: string, error: unknown): CredentialSource {
  return {
    kind: "misconfigured",
    message: `Quorvane search API sends ${credential} to the origin of the ${provider}, and that provider's settings do not resolve: ${errorChain(error)}. Search did not send the request. Guide the user to correct that provider's settings on the Models page or in the deployment configuration, or to set ${URL_SETTING} and ${KEY_SETTING} so search uses its own endpoint.`,
  };
}

/** The settings with which a model provider runs. Nothing when it isn't set up, or another package serves its id. */
function routeSettings(ctx: Context, provider: keyof typeof PACKAGES): object | undefined {
  const llm = ctx.get("llm");
  if (!llm?.listProviders().some(({ id }) => id === provider)) return undefined;
  const row = llm.listConfigurableProviders().find((listed) => listed.provider === provider);
  // The whole configuration of the loader entry is returned below, so a row whose settings lie
  // deeper inside an entry doesn't qualify.
  if (row === undefined || row.settingsPath.length > 0) return undefined;
  const entries = ctx.get("loader")?.entries();
  const entry = entries?.find(({ options }) => options.id === row.settingsNs && options.name === PACKAGES[provider]);
  // An active entry without configuration gives an empty object, not undefined. The difference
  // matters to credentialSources, which drops the account from an account conversation on
  // undefined.
  return entry?.fiber?.state === FiberState.active ? (entry.fiber.effectiveConfig ?? {}) : undefined;
}
