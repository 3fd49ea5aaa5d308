export type { SignInEvent, SignInPrompt, SignInSession, SubscriptionSettings } from "@quorvane-ai/kiv-llm-client";
export { SubscriptionChatError, type SubscriptionErrorKind, subscriptionErrorKind } from "./subscription/chat-error.ts";
export { CompositeCredentials, type SubscriptionRecords } from "./credentials/composite-credentials.ts";
export { envRefSource } from "./credentials/env-refs.ts";
export {
  type CredentialRecord,
  type CredentialRecords,
  SUBSCRIPTION_RECORD_SCOPE,
} from "./subscription/credential-store.ts";
export {
  createSubscriptionLogin,
  type SubscriptionChatRequest,
  type SubscriptionLogin,
  type SubscriptionSearchAnswer,
  type SubscriptionSearchRequest,
} from "./subscription/login.ts";
export {
  SUBSCRIPTION_CHAT_PROVIDER,
  subscriptionCatalog,
  type SubscriptionCatalogEntry,
  subscriptionSettingsFrom,
} from "./subscription/models.ts";
export type { WebSource } from "./subscription/search-sources.ts";
