import type { MessageId, ToolCallId } from "@quorvane-ai/kiv-brand";
import type { JsonValue } from "@quorvane-ai/kiv-util-values";
import type { ContentBlock } from "./content-block.ts";

/** Who produced a message. The producer owns the members beside `kind`. */
export interface MessageSource {
  readonly kind: string;
  readonly [member: string]: unknown;
}

/** The source of an answer that a model gave. */
export interface ModelSource extends MessageSource {
  readonly kind: "model";
  readonly provider: string;
  readonly model: string;
  /** What the adapter needs to send the answer back to its provider. Only that adapter reads it. */
  readonly replayState?: JsonValue;
}

interface MessageMembers {
  readonly id: MessageId;
  readonly content: readonly ContentBlock[];
  readonly source: MessageSource;
}

export interface SystemMessage extends MessageMembers {
  readonly role: "system";
}

export interface DeveloperMessage extends MessageMembers {
  readonly role: "developer";
}

export interface UserMessage extends MessageMembers {
  readonly role: "user";
}

export interface AssistantMessage extends MessageMembers {
  readonly role: "assistant";
}

/** The result of one tool call. */
export interface ToolMessage extends MessageMembers {
  readonly role: "tool";
  readonly toolCallId: ToolCallId;
  readonly isError?: boolean;
}

export type ModelMessage = SystemMessage | DeveloperMessage | UserMessage | AssistantMessage | ToolMessage;
export type MessageRole = ModelMessage["role"];

export function isModelSource(source: MessageSource): source is ModelSource {
  return source.kind === "model" && typeof source.provider === "string" && typeof source.model === "string";
}
