import type { Provider } from "../provider.ts";
import type { SubscriptionSettings } from "../sign-in/subscription-settings.ts";
import { anthropicProvider } from "./anthropic.ts";
import { googleProvider } from "./google.ts";
import { azureProvider, openaiChatProvider, openaiProvider } from "./openai.ts";
import { subscriptionProvider } from "./subscription.ts";

/** The installed catalog: a provider for each protocol. The subscription offers its sign-in only with its settings. */
export function catalogProviders(subscription?: SubscriptionSettings): Provider[] {
  return [
    anthropicProvider,
    openaiChatProvider,
    openaiProvider,
    azureProvider,
    subscriptionProvider(subscription),
    googleProvider,
  ];
}
