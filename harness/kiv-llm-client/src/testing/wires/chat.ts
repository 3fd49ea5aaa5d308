/*
 * Turns a scripted reply into a chat completion, either as one object or as a stream of chunks.
 * Both ways share `head`, `finishReason` and `usageOf`, so the same reply tells the same outcome
 * whichever way it is asked for. The stream brings the content from `chunks` first, and `ending`
 * then closes it.
 */
import { piecesOf, wholeOf } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import { isJsonObject, type JsonObject } from "@quorvane-ai/kiv-util-values";
import { argumentPieces, argumentsText, type Reply } from "../script.ts";
import { OPENAI_MANNERS, type Wire } from "../wire.ts";
import { checkChatRequest } from "./chat-check.ts";

export const chat: Wire = {
  ...OPENAI_MANNERS,
  name: "chat",
  path: /^\/chat\/completions$/,
  check: ({ body }) => checkChatRequest(body),

  async whole(reply, { body }) {
    const { reasoning, text, toolCalls } = reply;
    const calls = toolCalls.map((call) => ({
      id: call.id,
      type: "function",
      function: { name: call.name, arguments: argumentsText(call) },
    }));
    // A reply without text has a null `content`, while reasoning and calls that are missing leave
    // no member at all.
    const message = {
      role: "assistant",
      content: text === undefined ? null : await wholeOf(text),
      ...(reasoning !== undefined && { reasoning_content: await wholeOf(reasoning) }),
      ...(calls.length > 0 && { tool_calls: calls }),
    };
    const choices = [{ index: 0, message, finish_reason: finishReason(reply) }];
    return { ...head("chat.completion", body), choices, usage: usageOf(reply) };
  },

  stream(reply, { body }) {
    const start = head("chat.completion.chunk", body);
    const chunk = (delta: JsonObject, finish: string | null = null): JsonObject => ({
      ...start,
      choices: [{ index: 0, delta, finish_reason: finish }],
    });
    // A stream tells its usage only to those who ask.
    const wantsUsage = isJsonObject(body.stream_options) && body.stream_options.include_usage === true;
    return {
      content: chunks(reply, chunk),
      // The order matters to a client: the finish reason, then the usage in a chunk with empty
      // `choices`, then the "[DONE]" mark, which is a bare string and no JSON object.
      ending: () => [
        chunk({}, finishReason(reply)),
        ...(wantsUsage ? [{ ...start, choices: [], usage: usageOf(reply) }] : []),
        "[DONE]",
      ],
      error: OPENAI_MANNERS.errorBody({ status: 500, type: "server_error", message: "The server had an error" }),
    };
  },
};

async function* chunks(
  { reasoning = [], text = [], toolCalls }: Reply,
  chunk: (delta: JsonObject) => JsonObject,
): AsyncGenerator<JsonObject, void, undefined> {
  yield chunk({ role: "assistant", content: "" });
  for await (const piece of piecesOf(reasoning)) yield chunk({ reasoning_content: piece });
  for await (const piece of piecesOf(text)) yield chunk({ content: piece });
  // `index` ties the pieces of one call together. The id and the name go out once, with empty
  // arguments, and the later chunks bring just the index and the next piece of text to append.
  for (const [index, call] of toolCalls.entries()) {
    yield chunk({
      tool_calls: [{ index, id: call.id, type: "function", function: { name: call.name, arguments: "" } }],
    });
    for (const piece of argumentPieces(call)) yield chunk({ tool_calls: [{ index, function: { arguments: piece } }] });
  }
}

function head(object: string, { model = null }: JsonObject): JsonObject {
  return { id: "chatcmpl-1", object, created: 0, model };
}

/**
 * A scripted stop wins over tool calls. "length" keeps its name and any other stop becomes
 * "content_filter".
 */
function finishReason({ stop, toolCalls }: Reply): string {
  if (stop !== undefined) return stop === "length" ? "length" : "content_filter";
  return toolCalls.length > 0 ? "tool_calls" : "stop";
}

/**
 * Cached tokens are a share of the input and aren't added again: input 100 with 80 cached and
 * output 20 makes a total of 120.
 */
function usageOf({ usage: { input, output, cached, cacheWrite } }: Reply): JsonObject {
  return {
    prompt_tokens: input,
    completion_tokens: output,
    total_tokens: input + output,
    prompt_tokens_details: { cached_tokens: cached, ...(cacheWrite > 0 && { cache_write_tokens: cacheWrite }) },
  };
}
