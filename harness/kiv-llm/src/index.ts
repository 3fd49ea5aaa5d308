export {
  type ImagePrice,
  type ImageRequestPricing,
  type ImageRequestTarget,
  LlmAdapter,
  type ModelAdapter,
  type PreparedCall,
  type ProviderInfo,
} from "./adapter.ts";
export { assertUsableApiKey, normalizeApiKey, type NormalizedApiKey } from "./api-key.ts";
export { BlockAssembler } from "./block-assembler.ts";
export { callConfigEquals, type CallConfig } from "./call-config.ts";
export type { CallOptions, ToolDeclaration } from "./call-options.ts";
export { type ConfigurableProvider, detachDirectoryEntry } from "./configurable-provider.ts";
export type {
  ContentBlock,
  FileBlock,
  FileReference,
  ImageBlock,
  ImageDimensions,
  ImageReference,
  PluginBlock,
  ReasoningBlock,
  TextBlock,
  ToolAdditionBlock,
  ToolCallBlock,
  ToolRemovalBlock,
} from "./content-block.ts";
export { createMessage, createUserMessage } from "./create-message.ts";
export { errorChain } from "./error-chain.ts";
export { failureSnapshot, type LlmFailure, normalizeLlmFailure } from "./failure.ts";
export { fileHandleText, projectFilesToText, replaceFilesWithHandles, type ResolveFilePath } from "./file-handle.ts";
export { type ImageBudget, offloadedImagePrefixCount, requiredImageOffload } from "./image-budget.ts";
export {
  type ImageAccess,
  offloadedImageText,
  projectImagesForTextModel,
  replaceImagesForTextModel,
  replaceOffloadedImages,
  requestImageHandleText,
  textOnlyImageText,
} from "./image-text.ts";
export { IMAGE_OFFLOAD_REQUIRED_CODE, LlmError, type LlmErrorOptions } from "./llm-error.ts";
export { type AdapterRegistration, LlmRuntime, LlmRuntime as default } from "./llm-runtime.ts";
export {
  type AssistantMessage,
  type DeveloperMessage,
  isModelSource,
  type MessageRole,
  type MessageSource,
  type ModelMessage,
  type ModelSource,
  type SystemMessage,
  type ToolMessage,
  type UserMessage,
} from "./message.ts";
export { isContentBlock, isMessageOf } from "./message-form.ts";
export type { DiscoveredModel, DiscoverModels, DiscoveryRequest } from "./model-discovery.ts";
export type { InputModality, ModelInfo, ReasoningEffort } from "./model-info.ts";
export { isContextWindowExceededError, isQuotaExceededError } from "./provider-text.ts";
export type { ResolvedCall } from "./resolve-call.ts";
export {
  type AlwaysRetry,
  type Backoff,
  type BoundedRetry,
  resolveBackoff,
  resolveRetryPolicy,
  type RetryPolicy,
  type RetryPolicyConfig,
  retryPolicyKey,
} from "./retry-policy.ts";
export { ScriptedAdapter, type ScriptedAnswer, type ScriptedCall, type ScriptedToolCall } from "./scripted-adapter.ts";
export type {
  BlockEnd,
  BlockStart,
  Finish,
  FinishReason,
  ReasoningDelta,
  StreamChunk,
  TextDelta,
  TokenUsage,
  ToolCallDelta,
  UsageReport,
} from "./stream-chunk.ts";
export { isStreamChunk, isTokenUsage } from "./stream-chunk-form.ts";
export {
  assembleAssistantStream,
  type ChunkRecord,
  expandAssistantStream,
  firstRunMemberTime,
  type StreamRecord,
  type StreamRun,
  type TextRun,
  type TimedChunk,
  type ToolCallRun,
  validateRun,
} from "./stream-record.ts";
export { StreamWriter } from "./stream-writer.ts";
export { SYSTEM_REMINDER_CLOSE, SYSTEM_REMINDER_OPEN, systemReminder } from "./system-reminder.ts";
export { parseArguments } from "./tool-arguments.ts";
export { rebaseAdditionOnlyHistory, toolDeclarations, type ToolHistory, type ToolUpdate } from "./tool-history.ts";
export { boundJsonLine, type BoundingState, boundValue, type TraceEvent } from "./trace-line.ts";
export { addUsage, type UsageSum } from "./usage-sum.ts";
export { isVisibleChunk } from "./visible-chunk.ts";
