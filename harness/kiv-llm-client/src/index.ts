export type { Answer, AnswerEvent, StopReason, Usage } from "./answer.ts";
export { anthropicProvider } from "./catalog/anthropic.ts";
export { catalogProviders } from "./catalog/providers.ts";
export { SUBSCRIPTION_PROVIDER_ID, subscriptionModel, subscriptionProvider } from "./catalog/subscription.ts";
export { ModelClientError, type ModelClientErrorCode } from "./client-error.ts";
export { COMPAT_CHOICES, COMPAT_GATES, type CompatGate, type CompatSwitch, type ModelCompat } from "./compat.ts";
export type {
  AnswerBlock,
  AssistantMessage,
  Conversation,
  ImageBlock,
  InputBlock,
  Message,
  SystemMessage,
  TextBlock,
  ThinkingBlock,
  Tool,
  ToolCallBlock,
  ToolResultMessage,
  UserMessage,
} from "./conversation.ts";
export { systemReminder, toolInput } from "./history.ts";
export { keyHeaders } from "./key-headers.ts";
export {
  isProtocolId,
  type Model,
  PROTOCOL_IDS,
  type ProtocolId,
  supportedThinkingLevels,
  THINKING_LEVELS,
  type ThinkingLevel,
} from "./model.ts";
export {
  bindThinkingToPrefix,
  openToolRoundAssistant,
  PREFIX_BOUND_API,
  type PrefixDigests,
} from "./prefix-binding.ts";
export type { CallOptions } from "./protocol.ts";
export type { ApiKeyMethod, Provider } from "./provider.ts";
export { ModelRegistry, type RegistryOptions } from "./registry.ts";
export type {
  ApiKeyCredential,
  AuthContext,
  Credential,
  CredentialStore,
  OAuthCredential,
  OAuthMethod,
  SignInEvent,
  SignInPrompt,
  SignInSession,
} from "./sign-in/credentials.ts";
export type { SubscriptionSettings } from "./sign-in/subscription-settings.ts";
export { chatgptAccountIdOf } from "./sign-in/subscription-token.ts";
export { type AnswerStream, collectAnswer, streamAnswer } from "./stream-answer.ts";
export { thinkingBudget } from "./thinking-budget.ts";
