export { isPlainJsonRecord } from "@quorvane-ai/kiv-util-values";
export { type ApprovalAnswer, type ApprovalRequest, ApprovalRequestId } from "./approval-request.ts";
export type {
  ToolBatch,
  ToolBatchOutcome,
  ToolCall,
  ToolContext,
  ToolError,
  ToolOutcome,
  ToolResult,
  ToolSuccess,
} from "./batch.ts";
export { defineTool, type ToolSpec } from "./define-tool.ts";
export { assertObjectJsonSchema, assertSupportedJsonSchema } from "./json-schema.ts";
export { isPlainJsonArray, scalarMatches, type ScalarType } from "./plain-json.ts";
export type { ArgumentsOf, ParameterSpec, PropertySpecs, SchemaSpec, ValueOf } from "./schema-spec.ts";
export type { FileDiff, FileLocation, ToolCallCard, ToolResultCard } from "./tool-card.ts";
export type { RegisterOptions, ToolDefinition, ToolOutput } from "./tool-definition.ts";
export {
  JsonSchemaError,
  ToolActivationError,
  ToolArgsError,
  ToolContextUnavailableError,
  toolErrorMessage,
  ToolExecutorUnavailableError,
  ToolNotFoundError,
  ToolOutputError,
} from "./tool-errors.ts";
export type { PostExecuteDecision, PreExecuteDecision } from "./tool-events.ts";
export type { ToolExecution } from "./tool-execution.ts";
export { nativeToolExecutor, projectToolSchema, type ToolExecutor, type ToolExecutorSection } from "./tool-executor.ts";
export type { ToolFilter } from "./tool-layer.ts";
export { TOOL_ABORTED, TOOL_ABORTED_BEFORE_DISPATCH } from "./tool-result.ts";
export type { ToolRunner } from "./tool-runner.ts";
export { validateJsonSchemaValue } from "./validate-value.ts";
export { ToolsService, ToolsService as default } from "./tools-service.ts";
