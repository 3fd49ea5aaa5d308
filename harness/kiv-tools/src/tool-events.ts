import type { ContentBlock } from "@quorvane-ai/kiv-llm";
import type { JsonValue } from "@quorvane-ai/kiv-util-values";
import type { ApprovalAnswer, ApprovalRequest } from "./approval-request.ts";
import type { ToolContext, ToolResult } from "./batch.ts";
import type { ToolExecution } from "./tool-execution.ts";

/** Whether a call's tool runs. */
export type PreExecuteDecision =
  /** With a signal, whoever allows the call can still end it. */
  | { readonly kind: "allow"; readonly signal?: AbortSignal }
  | {
      readonly kind: "deny";
      /** Tells the model why. */
      readonly reason: string;
      readonly info?: { readonly name: string; readonly code: string };
    }
  /** The result stands in for the tool's own. Its value has to be one that the tool may have. */
  | { readonly kind: "answer"; readonly result: ToolResult };

/** What becomes of a call's result. */
export type PostExecuteDecision =
  | {
      readonly kind: "accept";
      /** In place of what the model would see. */
      readonly content?: readonly ContentBlock[];
      /** In place of a success's value. An error stays one. */
      readonly value?: JsonValue;
      readonly additionalContexts?: readonly ToolContext[];
    }
  | {
      readonly kind: "block";
      /** What the model sees instead of the result. */
      readonly feedback: readonly ContentBlock[];
      readonly additionalContexts?: readonly ToolContext[];
    };

declare module "@quorvane-ai/trellon" {
  /** Calls of an agent reach listeners without a scope and those in the agent's own or a wider one. */
  interface Events {
    /** Decides whether a call's tool runs. A listener that doesn't call `next` decides alone. */
    "tools/pre-execute"(execution: ToolExecution, next: () => Promise<PreExecuteDecision>): Promise<PreExecuteDecision>;
    /** Asks for a person's approval. Only "allowed-once" gives it; with no listener, the request is rejected. */
    "approval/request"(request: ApprovalRequest, next: () => Promise<ApprovalAnswer>): Promise<ApprovalAnswer>;
    /** Comes exactly once for each call whose turn came, whatever became of it. */
    "tools/post-execute"(
      execution: ToolExecution,
      result: ToolResult,
      next: () => Promise<PostExecuteDecision>,
    ): Promise<PostExecuteDecision>;
    /** A call has its final result. Both are frozen, and failures of listeners change nothing. */
    "tools/result"(execution: ToolExecution, result: ToolResult): unknown;
  }
}
