/*
 * Renders a scripted answer either as stream events or as one whole message. Both forms take their
 * head, their ending and the heads of tool calls from the same helpers, and both put reasoning
 * first, then text, tool calls and extra blocks. A complete stream is `contentEvents` followed by
 * `endEvents`; they are separate, so a caller can do something between the last block and the end.
 */
import type { JsonObject, JsonValue } from "@quorvane-ai/kiv-util-values";
import { jsonText } from "../json-text.ts";
import { type ModelAnswer, piecesOf, type ToolUse, wholeOf, type Words } from "./server-answer.ts";

/** A content block in the making: how it begins, and the deltas that complete it. */
interface StreamedBlock {
  readonly start: JsonObject;
  /**
   * A function, so that the words of a block are not read before its turn comes.
   */
  readonly deltas: () => AsyncIterable<JsonObject> | Iterable<JsonObject>;
}

const SIGNATURE = "signed-by-the-model-server";

/** The events of an answer up to its last content block. */
export async function* contentEvents(
  answer: ModelAnswer,
  model: JsonValue | undefined,
): AsyncGenerator<JsonObject, void, undefined> {
  // The usage here is provisional; the output count of the finished answer follows in
  // `message_delta`.
  yield { type: "message_start", message: { ...messageHead(model), usage: { input_tokens: 10, output_tokens: 1 } } };
  for (const [index, { start, deltas }] of blocksOf(answer).entries()) {
    yield { type: "content_block_start", index, content_block: start };
    // `for await` also takes plain iterables, which tool calls and extra blocks supply.
    for await (const delta of deltas()) yield { type: "content_block_delta", index, delta };
    yield { type: "content_block_stop", index };
  }
}

export function endEvents(answer: ModelAnswer): JsonObject[] {
  return [{ type: "message_delta", ...endOf(answer) }, { type: "message_stop" }];
}

/** The answer in one piece, for a caller that didn't ask for a stream. */
export async function wholeMessage(answer: ModelAnswer, model: JsonValue | undefined): Promise<JsonObject> {
  const { reasoning, text, toolCalls = [], blocks = [] } = answer;
  const content: JsonObject[] = [];
  if (reasoning !== undefined) {
    content.push({ type: "thinking", thinking: await wholeOf(reasoning), signature: SIGNATURE });
  }
  if (text !== undefined) content.push({ type: "text", text: await wholeOf(text) });
  for (const call of toolCalls) {
    // Arguments given as text may be no valid JSON, and `input` has to be an object. The text
    // itself goes out only in the stream.
    const input = typeof call.arguments === "string" ? {} : (call.arguments ?? {});
    content.push({ ...toolUseHead(call), input });
  }
  const { delta, usage } = endOf(answer);
  // The order of the spreads matters: `content` and `delta` replace the empty list and the null
  // stop reason of the head, and an `input_tokens` in the answer's own usage replaces the 10.
  return { ...messageHead(model), content: [...content, ...blocks], ...delta, usage: { input_tokens: 10, ...usage } };
}

function messageHead(model: JsonValue | undefined): JsonObject {
  const head = { id: "msg_1", type: "message", role: "assistant", content: [], stop_reason: null, stop_sequence: null };
  return { ...head, model: jsonText(model) };
}

function endOf(answer: ModelAnswer): { delta: JsonObject; usage: JsonObject } {
  // Only `toolCalls` decides the default. A tool call put in through `blocks` leaves it at
  // "end_turn" unless the answer sets `stopReason`.
  const { toolCalls = [], stopReason = toolCalls.length > 0 ? "tool_use" : "end_turn", stopDetails, usage } = answer;
  return {
    delta: { stop_reason: stopReason, stop_sequence: null, ...(stopDetails && { stop_details: stopDetails }) },
    usage: usage ?? { output_tokens: 5 },
  };
}

function blocksOf({ reasoning, text, toolCalls = [], blocks = [] }: ModelAnswer): StreamedBlock[] {
  // Only `undefined` leaves a block out; empty text still gives one. Extra blocks are sent
  // complete in their start event and have no deltas.
  return [
    ...(reasoning === undefined
      ? []
      : [{ start: { type: "thinking", thinking: "" }, deltas: () => thought(reasoning) }]),
    ...(text === undefined ? [] : [{ start: { type: "text", text: "" }, deltas: () => spoken(text) }]),
    ...toolCalls.map((call) => ({ start: { ...toolUseHead(call), input: {} }, deltas: () => written(call) })),
    ...blocks.map((start) => ({ start, deltas: () => [] })),
  ];
}

/**
 * Calls without an id of their own all get the same one.
 */
function toolUseHead({ id = "toolu_0", name }: ToolUse): JsonObject {
  return { type: "tool_use", id, name };
}

async function* thought(words: Words): AsyncGenerator<JsonObject, void, undefined> {
  for await (const thinking of piecesOf(words)) yield { type: "thinking_delta", thinking };
  // The signature follows the last piece of thinking, as a delta of the same block.
  yield { type: "signature_delta", signature: SIGNATURE };
}

async function* spoken(words: Words): AsyncGenerator<JsonObject, void, undefined> {
  for await (const text of piecesOf(words)) yield { type: "text_delta", text };
}

/** The arguments in two pieces, because real ones come in pieces that are no JSON by themselves. */
function* written({ arguments: input = {} }: ToolUse): Generator<JsonObject> {
  const json = typeof input === "string" ? input : JSON.stringify(input);
  // The first piece gets the odd character: `{"a":1}` has 7, so it is cut after 4 into `{"a"` and
  // `:1}`. Empty text gives two empty pieces.
  const middle = Math.ceil(json.length / 2);
  for (const piece of [json.slice(0, middle), json.slice(middle)]) {
    yield { type: "input_json_delta", partial_json: piece };
  }
}
