export type { Answer, AnswerEvent, StopReason, Usage } from "./answer.ts";
export { anthropicProvider } from "./catalog/anthropic.ts";
export { SUBSCRIPTION_PROVIDER_ID, subscriptionModel, subscriptionProvider } from "./catalog/subscription.ts";
export { ModelClientError, type ModelClientErrorCode } from "./client-error.ts";
export type {
  AnswerBlock,
  AssistantMessage,
  Conversation,
  ImageBlock,
  InputBlock,
  Message,
  TextBlock,
  ThinkingBlock,
  Tool,
  ToolCallBlock,
  ToolResultMessage,
  UserMessage,
} from "./conversation.ts";
export { toolInput } from "./history.ts";
export { type Model, type ModelCompat, type ProtocolId, supportedThinkingLevels, type ThinkingLevel } from "./model.ts";
export {
  bindThinkingToPrefix,
  openToolRoundAssistant,
  PREFIX_BOUND_API,
  type PrefixDigests,
} from "./prefix-binding.ts";
export type { CallOptions } from "./protocol.ts";
export { ModelRegistry, type Provider, type RegistryOptions } from "./registry.ts";
export type {
  ApiKeyCredential,
  Credential,
  CredentialStore,
  OAuthCredential,
  SignInEvent,
  SignInPrompt,
  SignInSession,
} from "./sign-in/credentials.ts";
export type { SubscriptionSettings } from "./sign-in/subscription-settings.ts";
export { chatgptAccountIdOf } from "./sign-in/subscription-token.ts";
export { type AnswerStream, collectAnswer, streamAnswer } from "./stream-answer.ts";
export { thinkingBudget } from "./thinking-budget.ts";
