export type { ToolCall, ToolResult } from "./tool-call.ts";
export type { AgentRuntime, DraftPayload, RunOperations, StageIntent, Steering } from "./agent-runtime.ts";
export type { RunError, RunEvent, RunOutput, RunResult, RunUsage } from "./run-event.ts";
export type {
  BrowserGrant,
  ContextItem,
  PromptSection,
  RunBudget,
  RunRequest,
  RunSkill,
  RunTools,
  RunTurn,
  ToolDefinition,
} from "./run-request.ts";
export {
  type ModelFailureKind,
  modelFailureKind,
  modelRetryNote,
  NO_VISION_REASON,
  type RetryFacts,
} from "./model-failure.ts";
export {
  pricingReasoningOf,
  REASONING_EFFORTS,
  type ReasoningEffort,
  type ReasoningOptions,
  THINKING_LEVELS,
  type ThinkingLevel,
  type TokenMix,
  tokenMixCost,
  type TokenPrice,
} from "./model-pricing.ts";
export { cleanNextSuggestion, NEXT_TAG, splitNextSuggestion } from "./next-suggestion.ts";
export { cleanShortTitle, SHORT_TITLE_MAX } from "./short-title.ts";
export {
  checkSuggestedPositions,
  chunk,
  MAX_DUTIES_PER_POSITION,
  type PositionsVerdict,
  type SuggestedPosition,
} from "./suggested-positions.ts";
export {
  bareToolName,
  MCP_SERVER_NAME_MAX,
  MCP_TOOL_PREFIX,
  mcpServerNameFor,
  parseMcpToolName,
  shortHash,
} from "./tool-names.ts";
export {
  type ClipHintInput,
  clipTextByLine,
  type FoundList,
  longestList,
  type Page,
  pageRows,
  type PagingOptions,
  TOOL_RESULT_LIST_BUDGET,
  withListCut,
} from "./tool-output.ts";
export { contextTextOf } from "./context-text.ts";
