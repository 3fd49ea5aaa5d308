/*
 * Converts a chat history to wire messages in one pass, in order. Two things are shared along the
 * way: the id mapper that calls and results both go through, and a queue of images taken out of
 * tool results, which is emptied into a user message once a run of results ends.
 */
import { WireCallIds, wireToolName } from "@quorvane-ai/kiv-llm/wire";
import { chatContentText, type ChatMessage, type ContentPart, type ToolCall } from "./chat-message.ts";

export const TOOL_IMAGES_LEAD = "Images returned by the tool calls above:";
export const TOOL_IMAGE_PLACEHOLDER = "(The tool returned an image. It follows the tool results.)";
/** OpenAI refuses a longer one. */
const LONGEST_CALL_ID = 40;

type WirePart = { type: "text"; text: string } | { type: "image_url"; image_url: { url: string } };

type WireToolCall = {
  id: string;
  type: "function";
  function: { name: string; arguments: string };
};

export type WireMessage = {
  role: ChatMessage["role"];
  content: string | WirePart[];
  tool_calls?: WireToolCall[];
  tool_call_id?: string;
  reasoning_content?: string;
};

/**
 * Messages in the form of chat completions. That wire has no images in tool results and wants the results right behind
 * their calls, so such images travel in one user message after the last result.
 */
export function toWireMessages(messages: readonly ChatMessage[]): WireMessage[] {
  const wire: WireMessage[] = [];
  // One mapper serves the whole history, because a result has to carry the same id as the call it
  // answers.
  const ids = new WireCallIds(LONGEST_CALL_ID);
  let pending: WirePart[] = [];
  const flush = (): void => {
    if (pending.length > 0)
      wire.push({ role: "user", content: [{ type: "text", text: TOOL_IMAGES_LEAD }, ...pending] });
    pending = [];
  };

  for (const message of messages) {
    // Runs before the message is pushed, so the images land between the last result and what
    // follows. Assistant, tool with image, tool, user becomes assistant, tool, tool, user with the
    // image, user.
    if (message.role !== "tool") flush();
    const images = message.role === "tool" ? imagesIn(message) : [];
    // A result that holds only an image has no text left, so the placeholder stands in for it.
    const content = images.length > 0 ? chatContentText(message.content) || TOOL_IMAGE_PLACEHOLDER : message.content;
    wire.push(toWireMessage({ ...message, content }, ids));
    pending.push(...images.map(toWirePart));
  }
  // A history that ends in tool results has no later message to trigger the flush.
  flush();
  return wire;
}

function imagesIn({ content }: ChatMessage): ContentPart[] {
  return typeof content === "string" ? [] : content.filter((part) => part.type === "image");
}

function toWireMessage(
  { role, content, tool_calls, tool_call_id, reasoning }: ChatMessage,
  ids: WireCallIds,
): WireMessage {
  const wire: WireMessage = { role, content: typeof content === "string" ? content : content.map(toWirePart) };
  if (role === "tool" && tool_call_id !== undefined) wire.tool_call_id = ids.forResult(tool_call_id);
  if (role !== "assistant") return wire;
  // An empty list of calls is left out like an absent one, while empty reasoning below is still
  // sent.
  if (tool_calls?.length) wire.tool_calls = tool_calls.map((call) => toWireToolCall(call, ids));
  if (reasoning !== undefined) wire.reasoning_content = reasoning;
  return wire;
}

function toWirePart(part: ContentPart): WirePart {
  if (part.type === "text") return { type: "text", text: part.text };
  return { type: "image_url", image_url: { url: `data:${part.mime};base64,${part.data}` } };
}

function toWireToolCall({ id, name, input }: ToolCall, ids: WireCallIds): WireToolCall {
  return {
    id: ids.forCall(id),
    type: "function",
    function: { name: wireToolName(name), arguments: JSON.stringify(input) },
  };
}
