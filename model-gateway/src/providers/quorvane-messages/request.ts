/*
 * Turns a chat into a system text and a list of turns whose roles alternate. `toMessagesRequest`
 * walks the chat once in order, sets system texts aside and lets `blocksOf` build the content
 * blocks of the other messages, with `contentBlocks` and `thinkingBlocksOf` supplying the parts.
 * One id mapper lives through the whole walk.
 */
import type { JsonObject } from "@plenvaro/contracts";
import { WireCallIds, wireToolName } from "@quorvane-ai/kiv-llm/wire";
import { chatContentText, type ChatMessage, type ContentPart } from "../../wire/chat-message.ts";

export const QUORVANE_MESSAGES_KIND = "quorvane-messages";

export type ImagePart = Extract<ContentPart, { type: "image" }>;
type Turn = { role: "user" | "assistant"; content: JsonObject[] };

export interface MessagesOptions {
  model?: string;
  /** The uploaded file that stands for an image. Without one the image travels in the request. */
  fileIdOf?: (image: ImagePart) => string | undefined;
}

export function toMessagesRequest(
  chat: readonly ChatMessage[],
  options: MessagesOptions = {},
): { system?: string; messages: Turn[] } {
  const instructions: string[] = [];
  const messages: Turn[] = [];
  // A tool result names its call by id, so calls and results must pass through the same instance.
  // One per message would break that link.
  const ids = new WireCallIds();
  for (const message of chat) {
    if (message.role === "system") {
      instructions.push(chatContentText(message.content));
      continue;
    }
    // Tool results travel in a user turn, so a `tool` message and a user message right after it
    // share one turn.
    const role = message.role === "assistant" ? "assistant" : "user";
    const content = blocksOf(message, ids, options);
    // A message without blocks opens no turn: user, blank assistant, user becomes a single user
    // turn.
    const last = messages.at(-1);
    // Roles have to alternate.
    if (last?.role === role) last.content.push(...content);
    else if (content.length > 0) messages.push({ role, content });
  }
  const system = instructions.filter((text) => text !== "").join("\n\n");
  return { ...(system !== "" && { system }), messages };
}

/** A signature is good only for the model that gave it. Another one gets the words without. */
export function thinkingBlocksOf({ reasoning, reasoning_replay: replay }: ChatMessage, model?: string): JsonObject[] {
  // A replay of another kind, or one without blocks, falls back to the plain reasoning, which
  // carries no signature.
  if (replay?.kind !== QUORVANE_MESSAGES_KIND || replay.blocks.length === 0) {
    return reasoning ? [{ type: "thinking", thinking: reasoning }] : [];
  }
  // When the caller names no model, the replay counts as its own and keeps its signatures.
  const isOwn = model === undefined || replay.model === model;
  return replay.blocks.map(({ thinking, signature }) => ({
    type: "thinking",
    thinking,
    ...(isOwn && signature !== undefined && { signature }),
  }));
}

function blocksOf(message: ChatMessage, ids: WireCallIds, options: MessagesOptions): JsonObject[] {
  const { role, content, tool_calls = [], tool_call_id = "" } = message;
  const blocks = contentBlocks(content, options);
  if (role === "user") return blocks;
  if (role === "tool") {
    // Without an image the result is one string. A blank result thus still yields its
    // `tool_result` block, although `contentBlocks` drops blank text.
    const result = blocks.some(({ type }) => type === "image") ? blocks : chatContentText(content);
    return [{ type: "tool_result", tool_use_id: ids.forResult(tool_call_id), content: result }];
  }
  const calls = tool_calls.map(({ id, name, input }) => ({
    type: "tool_use",
    id: ids.forCall(id),
    name: wireToolName(name),
    input,
  }));
  return [...thinkingBlocksOf(message, options.model), ...blocks, ...calls];
}

function contentBlocks(content: ChatMessage["content"], { fileIdOf }: MessagesOptions): JsonObject[] {
  const parts: ContentPart[] = typeof content === "string" ? [{ type: "text", text: content }] : content;
  return parts.flatMap((part): JsonObject[] => {
    // The API refuses blank text.
    if (part.type === "text") return part.text.trim() === "" ? [] : [{ type: "text", text: part.text }];
    const file_id = fileIdOf?.(part);
    const source: JsonObject =
      file_id === undefined ? { type: "base64", media_type: part.mime, data: part.data } : { type: "file", file_id };
    return [{ type: "image", source }];
  });
}
