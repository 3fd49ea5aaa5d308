import type { JsonObject } from "@quorvane-ai/kiv-util-values";

export interface TextBlock {
  readonly type: "text";
  readonly text: string;
}

export interface ImageBlock {
  readonly type: "image";
  readonly mediaType: string;
  /** In base64. */
  readonly data: string;
}

export interface ThinkingBlock {
  readonly type: "thinking";
  readonly thinking: string;
  /** What the protocol needs to take the block back. Good only for the model that gave it. */
  readonly signature?: string;
  /** The provider withheld the words: the signature is all there is. */
  readonly redacted?: boolean;
}

export interface ToolCallBlock {
  readonly type: "tool-call";
  readonly id: string;
  readonly name: string;
  /** As the model wrote them, which isn't always JSON. */
  readonly arguments: string;
}

export type InputBlock = TextBlock | ImageBlock;
/** Some wires sign texts and calls too. Whoever stores an answer keeps the `signature` of every block. */
export type AnswerBlock = ThinkingBlock | ((TextBlock | ToolCallBlock) & { readonly signature?: string });

export interface UserMessage {
  readonly role: "user";
  readonly content: readonly InputBlock[];
}

export interface AssistantMessage {
  readonly role: "assistant";
  /** The protocol on which it was produced. Any other word marks a message from elsewhere. */
  readonly api: string;
  readonly model: string;
  readonly content: readonly AnswerBlock[];
}

export interface ToolResultMessage {
  readonly role: "tool";
  readonly toolCallId: string;
  readonly toolName?: string;
  readonly content: readonly InputBlock[];
  readonly isError?: boolean;
}

/** Instructions, and changes of the tools on offer, in the middle of a conversation. */
export interface SystemMessage {
  readonly role: "system";
  readonly content: readonly TextBlock[];
  /** They are among the conversation's tools too. */
  readonly addedTools?: readonly Tool[];
  readonly removedTools?: readonly { readonly name: string }[];
}

export type Message = SystemMessage | UserMessage | AssistantMessage | ToolResultMessage;

export interface Tool {
  readonly name: string;
  readonly description: string;
  /** A JSON Schema. */
  readonly parameters: JsonObject;
  /** On offer only once a system message adds it. A model that can't take tools later has it from the start. */
  readonly deferLoading?: boolean;
}

/** What a model is shown, in the same form for every protocol. */
export interface Conversation {
  readonly systemPrompt?: string;
  readonly messages: readonly Message[];
  readonly tools?: readonly Tool[];
}
