import type { ToolCallId } from "@quorvane-ai/kiv-brand";
import type { JsonValue } from "@quorvane-ai/kiv-util-values";
import type { ContentBlock } from "./content-block.ts";
import type { LlmFailure } from "./failure.ts";

/** Why an answer ended. */
export type FinishReason =
  | { readonly kind: "stop" }
  | { readonly kind: "tool-calls" }
  | { readonly kind: "max-tokens" }
  | { readonly kind: "error"; readonly failure: LlmFailure }
  | { readonly kind: "aborted"; readonly failure: LlmFailure };

/** The tokens of one call, as the provider counts them. */
export interface TokenUsage {
  readonly inputTokens: number;
  readonly outputTokens: number;
  readonly totalTokens?: number;
  readonly cacheReadTokens?: number;
  readonly cacheWriteTokens?: number;
  readonly reasoningTokens?: number;
}

export interface TextDelta {
  readonly type: "text-delta";
  readonly index: number;
  readonly text: string;
}

export interface ReasoningDelta {
  readonly type: "reasoning-delta";
  readonly index: number;
  readonly text: string;
}

export interface ToolCallDelta {
  readonly type: "tool-call-delta";
  readonly index: number;
  readonly id: ToolCallId;
  /** Rides on the delta that names the tool. */
  readonly name?: string;
  readonly argumentsDelta: string;
}

export interface BlockStart {
  readonly type: "block-start";
  readonly index: number;
  readonly blockType: ContentBlock["type"];
}

export interface BlockEnd {
  readonly type: "block-end";
  readonly index: number;
  readonly block: ContentBlock;
}

export interface UsageReport {
  readonly type: "usage";
  readonly usage: TokenUsage;
}

/** The last chunk of every call. */
export interface Finish {
  readonly type: "finish";
  readonly reason: FinishReason;
  /** What the adapter wants back when the answer is part of a later request. */
  readonly replayState?: JsonValue;
}

/** What a model call yields: lossless JSON. `index` is the position of the block in the answer. */
export type StreamChunk = TextDelta | ReasoningDelta | ToolCallDelta | BlockStart | BlockEnd | UsageReport | Finish;
