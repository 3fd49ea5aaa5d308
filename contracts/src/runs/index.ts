export type { ToolCall, ToolResult } from "./tool-call.ts";
