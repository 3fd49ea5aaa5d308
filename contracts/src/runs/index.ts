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
