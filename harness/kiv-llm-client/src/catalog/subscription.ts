/*
 * Describes the subscription as a provider: a fixed table of models, joined by sign-in and a live
 * listing when settings are given. The modules for those two are imported inside the functions
 * that need them, so building the provider loads neither. `subscriptionModel` supplies the assumed
 * facts for the table and for listed rows alike.
 */
import type { Model } from "../model.ts";
import type { Provider } from "../provider.ts";
import type { OAuthMethod } from "../sign-in/credentials.ts";
import type { SubscriptionSettings } from "../sign-in/subscription-settings.ts";

export const SUBSCRIPTION_PROVIDER_ID = "openai-codex";

/** Best first. */
const MODELS = [
  { id: "gpt-6.1-sol", name: "GPT-6.1 Sol" },
  { id: "gpt-6-sol", name: "GPT-6 Sol" },
  { id: "gpt-6-luna", name: "GPT-6 Luna" },
  { id: "gpt-5.5", name: "GPT-5.5" },
];

/** The ChatGPT subscription. Without settings it tells its models, but offers no sign-in. */
export function subscriptionProvider(settings?: SubscriptionSettings): Provider {
  const baseUrl = settings?.baseUrl ?? "";
  // Spreading `false` adds nothing, so without settings the members `baseUrl`, `oauth` and
  // `fetchModels` are absent, not merely undefined.
  return {
    id: SUBSCRIPTION_PROVIDER_ID,
    name: "ChatGPT",
    models: MODELS.map(({ id, name }) => ({ ...subscriptionModel(baseUrl, id), name })),
    ...(settings !== undefined && {
      baseUrl,
      oauth: lazyOAuth(settings),
      fetchModels: async (token, http) => {
        const { fetchListing } = await import("./subscription-listing.ts");
        return fetchListing(baseUrl, (id) => subscriptionModel(baseUrl, id), token, http);
      },
    }),
  };
}

/** What is taken to be true of any model of the subscription, also of one that is newer than the table. */
export function subscriptionModel(baseUrl: string, id: string): Model {
  // The id serves as the name until something better is known: the table puts its own name over
  // it, and a listed model keeps it only when its row has no display name.
  return {
    id,
    name: id,
    api: "openai-codex-responses",
    provider: SUBSCRIPTION_PROVIDER_ID,
    baseUrl,
    input: ["text", "image"],
    reasoning: true,
    thinkingLevels: ["low", "medium", "high", "xhigh"],
    contextWindow: 272_000,
    maxTokens: 128_000,
    compat: { supportsMidConvoSystemMessages: true },
  };
}

function lazyOAuth(settings: SubscriptionSettings): OAuthMethod {
  // A module is evaluated once however often it is imported, so `login` and `refresh` share one
  // instance.
  const load = () => import("../sign-in/subscription-oauth.ts");
  return {
    name: "ChatGPT subscription",
    loginLabel: "Sign in with ChatGPT",
    login: async (session, http) => (await load()).login(settings, session, http),
    refresh: async (credential, http) => (await load()).refresh(settings, credential, http),
  };
}
