import type { JsonObject } from "../json.ts";
import type { RunRequest } from "./run-request.ts";

/** A call that an agent's run makes to a tool of the server. */
export interface ToolCall {
  name: string;
  input: JsonObject;
  request: RunRequest;
  /** Fires when the run ends. */
  signal: AbortSignal;
}

/** `reason` is a sentence for the agent. A blocked call has done nothing, and `next` says what to do instead. */
export type ToolResult =
  | { status: "ok"; data: unknown }
  | { status: "error"; reason: string }
  | { status: "blocked"; reason: string; next?: string };
