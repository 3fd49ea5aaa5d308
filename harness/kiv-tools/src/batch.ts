import type { Agent } from "@quorvane-ai/kiv-agent";
import type { ContentBlock, ToolCallBlock, UserMessage } from "@quorvane-ai/kiv-llm";
import type { ToolSet } from "@quorvane-ai/kiv-system-prompt";
import type { JsonValue } from "@quorvane-ai/kiv-util-values";

export type ToolCall = ToolCallBlock;

/** Tool calls that belong together, such as those of one answer. */
export interface ToolBatch {
  readonly calls: readonly ToolCall[];
  /** On whose behalf the calls run. */
  readonly agent?: Agent;
  readonly signal: AbortSignal;
  /** The tools of the step in which the calls were made. */
  readonly toolSet?: ToolSet;
  /** How many calls may run at once, among those that can run beside others. */
  readonly maxParallel?: number;
  /** A call's turn has come. Its gates wait until this has settled; a failure ends the batch. */
  readonly onStart?: (call: ToolCall) => void | Promise<void>;
  /** A call has its final result. Comes once for each started call, as soon as the result is there. */
  readonly onResult?: (call: ToolCall, result: ToolResult) => void;
}

/** One outcome for each call, in the order of the calls. */
export interface ToolBatchOutcome {
  readonly results: readonly ToolOutcome[];
}

export interface ToolOutcome {
  readonly result: ToolResult;
}

/** What a call came to. Frozen, lossless JSON. */
export type ToolResult = ToolSuccess | ToolError;

export interface ToolSuccess extends ToolPresentation {
  readonly isError: false;
  readonly value: JsonValue;
  /** Nothing is left to say after this result: the turn ends with the step. */
  readonly concludesTurn?: true;
}

export interface ToolError extends ToolPresentation {
  readonly isError: true;
  readonly error: {
    readonly message: string;
    /** The error's class, and its stable code. */
    readonly info: { readonly name: string; readonly code: string };
  };
}

interface ToolPresentation {
  /** What the model sees. */
  readonly content: readonly ContentBlock[];
  /** What clients need to show the result in their own way. */
  readonly meta?: JsonValue;
  /** What the model is told beside the result, with its next request. */
  readonly additionalContexts?: readonly ToolContext[];
}

export type ToolContext = Pick<UserMessage, "content" | "source">;
