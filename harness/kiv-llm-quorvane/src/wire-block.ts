/*
 * Describes the messages of a conversation in the form in which the API takes them. WireMessage
 * ties each role to its blocks, so a tool_use in a user message or a tool_result in an assistant
 * message doesn't compile.
 */
import type { JsonObject } from "@quorvane-ai/kiv-util-values";

export type WireImageSource =
  | { readonly type: "file"; readonly file_id: string }
  | { readonly type: "base64"; readonly media_type: string; readonly data: string };

interface WireText {
  readonly type: "text";
  readonly text: string;
}

interface WireImage {
  readonly type: "image";
  readonly source: WireImageSource;
}

interface WireThinking {
  readonly type: "thinking";
  readonly thinking: string;
  readonly signature?: string;
}

interface WireToolUse {
  readonly type: "tool_use";
  readonly id: string;
  readonly name: string;
  readonly input: JsonObject;
}

export interface WireToolResult {
  readonly type: "tool_result";
  readonly tool_use_id: string;
  readonly content: readonly (WireText | WireImage)[];
  /**
   * Only true can be written here; a result that is no error leaves the field out.
   */
  readonly is_error?: true;
}

export type WireAssistantBlock = WireText | WireThinking | WireToolUse;
export type WireUserBlock = WireText | WireImage | WireToolResult;

export type WireMessage =
  | { readonly role: "user"; readonly content: readonly WireUserBlock[] }
  | { readonly role: "assistant"; readonly content: readonly WireAssistantBlock[] };
