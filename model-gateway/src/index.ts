export {
  type CallContext,
  type CallMeta,
  type CallUsage,
  type Completion,
  type CompletionDelta,
  type CompletionHints,
  type CompletionRequest,
  type ModelRef,
  priceKey,
  type ProviderCompletion,
  type ProviderRequest,
  type TokenUsage,
  type ToolChoice,
} from "./call.ts";
export { CONTENT_REFUSED, GatewayError, type GatewayErrorCode, ProviderError, type ProviderTry } from "./errors.ts";
export { accountModelRefusalMessage, modelRefusalError, withListedModelGate } from "./listing/listed-model-gate.ts";
export {
  type CatalogOptions,
  type CatalogView,
  type ModelRefusal,
  type OfferedModel,
  QUORVANE_ACCOUNT_MODELS,
  QuorvaneAccountModelCatalog,
  QuorvaneApiKeyModelCatalog,
  type QuorvaneModelCatalog,
} from "./listing/model-catalog.ts";
export { type ModelOverride, overrideProblem } from "./listing/model-override.ts";
export type { BudgetPolicy, CooldownRule, GatewayPolicy, ModelPrice, SourceFallback } from "./policy.ts";
export type { ListedModel, ModelProvider } from "./provider.ts";
export { anthropicModelFacts, type AnthropicModelFacts, loadAnthropicCatalog } from "./providers/anthropic/catalog.ts";
export { type AnthropicCompatibleOptions, anthropicCompatibleProvider } from "./providers/anthropic/provider.ts";
export { type ChatRequest, completeOnClient } from "./providers/client-completion.ts";
export { type ClientModelFacts, clientModelFacts } from "./providers/client-model-facts.ts";
export { type QuorvaneMessagesOptions, quorvaneMessagesProvider } from "./providers/quorvane-messages/provider.ts";
export { memoryUploadIndex } from "./providers/quorvane-messages/upload-index.ts";
export {
  QUORVANE_ACCOUNT_QUOTA_MESSAGE,
  QUORVANE_API_QUOTA_MESSAGE,
  quorvaneQuotaError,
  type QuorvaneQuotaKind,
  quorvaneQuotaKindOf,
} from "./sources/quota-errors.ts";
export { parseRetryAfter, type RetryPolicy, type RetryRecord } from "./sources/retry.ts";
export {
  type AudioDigest,
  type AudioInput,
  type GatewayTranscription,
  segmentText,
  type Transcript,
  type Transcription,
  type TranscriptSegment,
} from "./speech/transcription.ts";
export {
  chatContentText,
  type ChatMessage,
  type ContentPart,
  type ReasoningReplay,
  type ThinkingBlock,
  type ToolCall,
  type ToolSpec,
} from "./wire/chat-message.ts";
export type { EndpointOptions, HeaderMap } from "./wire/endpoint.ts";
export { routeEffortOf, type RouteFacts, routeKey } from "./wire/hint-fields.ts";
export { quorvaneThinkingLevelsOf } from "./wire/quorvane-thinking.ts";
export { toolNameMap } from "./wire/tool-names.ts";
export { wireToolName } from "@quorvane-ai/kiv-llm/wire";
export type { Embeddings } from "./calls/embed.ts";
export type { FailedAttempt, ProviderDown } from "./calls/provider-down.ts";
export {
  type DecisionAnswer,
  type DecisionPart,
  type DecisionProvider,
  type DecisionQuestion,
  type DecisionRequest,
  type DecisionResult,
  GEMINI_DECISION_MODEL,
  type MediaPart,
  unavailableDecisionProvider,
} from "./decisions/decision.ts";
export { MAX_CHOICE_OPTIONS } from "./decisions/questions.ts";
export { Gateway } from "./gateway.ts";
export {
  type ImageEditRequest,
  type ImageProvider,
  type ImageRequest,
  type ImageResult,
  NO_IMAGE_MODEL_ZH,
  type Picture,
  splitImageProvider,
  unavailableImageProvider,
} from "./images/image-provider.ts";
export { encodePng, placeholderPng } from "./images/png.ts";
export { estimateImageUsd, imageSizeFor } from "./images/sizes.ts";
export { readsVisionProbe, VISION_PROBE_WORD, visionProbePng } from "./images/vision-probe.ts";
export type { GatewayChanges, GatewayEvent, GatewayOptions } from "./options.ts";
export {
  prefixShare,
  type PrefixShareReport,
  renderWire,
  type WireRender,
  type WireSpan,
} from "./prompt/prefix-share.ts";
export { type SoftFailure, softFailureOf } from "./prompt/soft-failure.ts";
export { staticPrefixHash, staticPrefixLength } from "./prompt/static-prefix.ts";
export { type SoftFail, type StepFacts, type ToolsetDigest, toolsetOf } from "./prompt/step-facts.ts";
export { type OpenAiCompatibleOptions, openaiCompatibleProvider } from "./providers/openai-compatible.ts";
export { sourceSwitchReasonOf, type SwitchReason } from "./sources/switch-reason.ts";
export {
  isSourceFallbackOffText,
  OWN_AI,
  PLENVARO_SOURCE_LABEL,
  type SourceFallbackOff,
  sourceFallbackOffOf,
} from "./sources/switch-texts.ts";
export {
  GATEWAY_SPEECH_PROVIDER_ID,
  gatewaySpeechProvider,
  localTranscription,
  type SpeechProvider,
} from "./speech/speech-providers.ts";
export { stubAsrProvider } from "./speech/stub-asr.ts";
export type { BudgetPeriod, BudgetScope, BudgetView, Spent } from "./spending/budget-ledger.ts";
export { costOf, estimateInputTokens } from "./spending/cost.ts";
export {
  USAGE_EVENT,
  type UsageFilter,
  type UsagePayload,
  type UsageRecord,
  type UsageTotals,
} from "./spending/usage.ts";
export {
  type CloudDecisionOptions,
  cloudDecisionProvider,
  googleDecisionProvider,
} from "./decisions/native-providers.ts";
export { geminiImageProvider } from "./images/gemini-images.ts";
export { type OpenAiImageOptions, openaiImageProvider } from "./images/openai-images.ts";
export { PRICE_CATALOG } from "./prices/built-in-prices.ts";
export {
  type CatalogModel,
  type CatalogPrice,
  catalogPrice,
  type CatalogVendor,
  findModel,
  type PriceCatalog,
  vendorForBaseUrl,
} from "./prices/catalog.ts";
export { refreshPriceCatalog, type VendorRefresh } from "./prices/refresh.ts";
export type { GeminiEndpoint } from "./wire/gemini.ts";
