import { type ClientModelFacts, clientModelFacts } from "@plenvaro/model-gateway";
import type * as Client from "@quorvane-ai/kiv-llm-client";
import type { Model, ModelRegistry, SubscriptionSettings } from "@quorvane-ai/kiv-llm-client";
import { type CredentialRecords, piCredentialStore } from "./credential-store.ts";

export const SUBSCRIPTION_CHAT_PROVIDER = "openai-codex";

export type SubscriptionCatalogEntry = ClientModelFacts;

export interface SubscriptionOptions {
  settings?: SubscriptionSettings;
  fetch?: typeof fetch;
}

/** The client is loaded when somebody first uses a subscription. */
export function loadClient(): Promise<typeof Client> {
  return import("@quorvane-ai/kiv-llm-client");
}

/** The subscription's addresses and client id. Nothing unless all of them are set, and the addresses are addresses. */
export function subscriptionSettingsFrom(
  env: Readonly<Record<string, string | undefined>>,
): SubscriptionSettings | undefined {
  const setting = (name: string): string => env[name]?.trim() ?? "";
  const clientId = setting("PLENVARO_CHATGPT_CLIENT_ID");
  const addresses = {
    baseUrl: setting("PLENVARO_CHATGPT_BASE_URL"),
    authorizeUrl: setting("PLENVARO_CHATGPT_AUTHORIZE_URL"),
    tokenUrl: setting("PLENVARO_CHATGPT_TOKEN_URL"),
    redirectUri: setting("PLENVARO_CHATGPT_REDIRECT_URI"),
  };
  const areAddresses = Object.values(addresses).every((address) =>
    /^https?:$/.test(URL.parse(address)?.protocol ?? ""),
  );
  return clientId !== "" && areAddresses ? { ...addresses, clientId } : undefined;
}

/** A registry with the subscription's provider. These records are its only source of credentials. */
export async function codexModels(
  records?: CredentialRecords,
  { settings, fetch }: SubscriptionOptions = {},
): Promise<ModelRegistry> {
  const client = await loadClient();
  const registry = new client.ModelRegistry({ credentials: records && piCredentialStore(records), fetch });
  registry.register(client.subscriptionProvider(settings));
  return registry;
}

/** The built-in models of a subscription, best first. */
export async function subscriptionCatalog(provider: string): Promise<SubscriptionCatalogEntry[]> {
  if (provider !== SUBSCRIPTION_CHAT_PROVIDER) return [];
  return catalogEntries((await codexModels()).listModels(provider));
}

export async function catalogEntries(models: readonly Model[]): Promise<SubscriptionCatalogEntry[]> {
  const { supportedThinkingLevels } = await loadClient();
  return models.map((model) => clientModelFacts(model, supportedThinkingLevels(model)));
}
