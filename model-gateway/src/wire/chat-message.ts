import type { JsonObject } from "@plenvaro/contracts";

/** An image's `data` is standard base64. */
export type ContentPart = { type: "text"; text: string } | { type: "image"; mime: string; data: string };

export interface ToolSpec {
  name: string;
  description: string;
  input_schema?: JsonObject;
}

export interface ToolCall {
  id: string;
  /** The tool's own name, never its wire name. */
  name: string;
  input: JsonObject;
}

export interface ThinkingBlock {
  thinking: string;
  /** Valid only for the model that issued it. */
  signature?: string;
  redacted?: boolean;
}

/** Thinking blocks as a provider returned them, to be handed back with the turn. */
export interface ReasoningReplay {
  /** The wire that produced them. */
  kind: string;
  model: string;
  blocks: ThinkingBlock[];
  /** The digest of the prompt that they followed, on a wire whose signatures are bound to it. */
  prefix?: string;
}

export interface ChatMessage {
  role: "system" | "user" | "assistant" | "tool";
  content: string | ContentPart[];
  name?: string;
  tool_calls?: ToolCall[];
  tool_call_id?: string;
  reasoning?: string;
  reasoning_replay?: ReasoningReplay;
}

/** The text of a message, one line break between its text parts. Images leave no trace in it. */
export function chatContentText(content: ChatMessage["content"]): string {
  if (typeof content === "string") return content;
  return content.flatMap((part) => (part.type === "text" ? [part.text] : [])).join("\n");
}
