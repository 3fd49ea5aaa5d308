/*
 * Builds a content block from the events of a stream and translates them into chunks on the way. A
 * block passes through `startBlock`, `openingChunks`, `deltaChunk` for each delta, and
 * `closingChunks`, in that order. They share one mutable record, in which text grows in `content`,
 * tool arguments in `json` and the signature in `replay`. Input that doesn't fit the block throws
 * and yields no chunk.
 */
import { ToolCallId } from "@quorvane-ai/kiv-brand";
import { type ContentBlock, LlmError, type StreamChunk } from "@quorvane-ai/kiv-llm";
import type { WireCallIds } from "@quorvane-ai/kiv-llm/wire";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import { malformed, record, text } from "./event-stream.ts";
import { jsonText } from "./json-text.ts";
import type { ReplayEntry } from "./replay-state.ts";

/**
 * The kind is fixed from the start, while `text` and `arguments` change as the block is read.
 */
type Draft =
  | { readonly type: "text" | "reasoning"; text: string }
  | { readonly type: "tool-call"; readonly id: ToolCallId; readonly name: string; arguments: string };

/** A content block of the answer that is being read. */
export interface StreamBlock {
  /** The position in the answer. */
  readonly index: number;
  readonly content: Draft;
  /**
   * Replaced as a whole when a piece of the signature comes, since the members of an entry are
   * readonly.
   */
  replay: ReplayEntry;
  closed: boolean;
  /** The arguments of a tool call as far as they have come. */
  json: string;
}

export function startBlock(event: JsonObject, index: number, callIds: WireCallIds): StreamBlock {
  const block = record(event.content_block, "content_block");
  const content = draftOf(block, callIds);
  // A signature counts only on reasoning; on another kind of block it is ignored.
  const signature = content.type === "reasoning" ? block.signature : undefined;
  const replay = { type: content.type, ...(signature !== undefined && { signature: text(signature, "signature") }) };
  return { index, content, replay, closed: false, json: "" };
}

function draftOf(block: JsonObject, callIds: WireCallIds): Draft {
  const type = text(block.type, "content_block.type");
  if (type === "text") return { type, text: text(block.text, "text") };
  if (type === "thinking") return { type: "reasoning", text: text(block.thinking, "thinking") };
  if (type !== "tool_use") {
    throw new LlmError(`Quorvane Messages does not support response block ${type}`, "UNSUPPORTED_CONTENT");
  }
  const id = text(block.id, "id");
  const name = text(block.name, "name");
  // Without an id, a tool result couldn't be matched to its call, and without a name no tool could
  // be chosen.
  if (id === "" || name === "") throw malformed("Quorvane Messages SSE: empty tool identity");
  const input = JSON.stringify(record(block.input, "input"));
  return { type: "tool-call", id: ToolCallId(callIds.forCall(id)), name, arguments: input };
}

/** The chunks that open a block: its kind, and its initial content. */
export function* openingChunks({ index, content }: StreamBlock): Generator<StreamChunk, void, undefined> {
  yield { type: "block-start", index, blockType: content.type };
  if (content.type === "tool-call") {
    // The initial input is held back. Sent here, a `{}` would stand before the streamed pieces,
    // and a reader that joins them would get `{}{"a":1}`.
    yield { type: "tool-call-delta", index, id: content.id, name: content.name, argumentsDelta: "" };
  } else if (content.text !== "") {
    yield { type: content.type === "text" ? "text-delta" : "reasoning-delta", index, text: content.text };
  }
}

/** Adds a delta to its block. Nothing comes of a signature, which only the provider reads. */
export function deltaChunk(block: StreamBlock, delta: JsonObject): StreamChunk | undefined {
  const { index, content } = block;
  // The type of the delta and the kind of the block must both fit. A `text_delta` for a tool call
  // therefore runs through to the error at the end.
  if (delta.type === "text_delta" && content.type === "text") {
    const piece = text(delta.text, "text");
    content.text += piece;
    return { type: "text-delta", index, text: piece };
  }
  if (delta.type === "thinking_delta" && content.type === "reasoning") {
    const piece = text(delta.thinking, "thinking");
    content.text += piece;
    return { type: "reasoning-delta", index, text: piece };
  }
  if (delta.type === "signature_delta" && content.type === "reasoning") {
    // Pieces are appended to what the block began with: "ab" and then "cd" give "abcd".
    const signature = (block.replay.signature ?? "") + text(delta.signature, "signature");
    block.replay = { type: "reasoning", signature };
    return undefined;
  }
  if (delta.type === "input_json_delta" && content.type === "tool-call") {
    const piece = text(delta.partial_json, "partial_json");
    // A piece needn't be valid JSON by itself, so it is collected and passed on without parsing.
    block.json += piece;
    return { type: "tool-call-delta", index, id: content.id, argumentsDelta: piece };
  }
  throw malformed(`Quorvane Messages SSE: unsupported delta ${jsonText(delta.type)} for ${content.type}`);
}

/** Ends a block. The arguments of a tool call are what was streamed; what it began with counts only without that. */
export function* closingChunks(block: StreamBlock): Generator<StreamChunk, void, undefined> {
  const { index, content } = block;
  // In a generator this runs only when the caller starts to iterate; a call alone leaves the block
  // open.
  block.closed = true;
  if (content.type === "tool-call") {
    // If nothing was streamed, the initial input, such as `{}`, goes out now as the only delta. If
    // `{"a":` and `1}` were streamed, the reader has them already, and only the finished block
    // still needs the joined text.
    if (block.json === "") yield { type: "tool-call-delta", index, id: content.id, argumentsDelta: content.arguments };
    else content.arguments = block.json;
  }
  // The copy keeps the chunk apart from the record.
  yield { type: "block-end", index, block: { ...content } satisfies ContentBlock };
}
