import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import type { AnswerBlock, Conversation, InputBlock, Message } from "../conversation.ts";
import { historyFor, toolInput } from "../history.ts";
import { parseObject } from "../json-members.ts";
import { type Model, offeredLevel } from "../model.ts";
import type { CallOptions, Protocol } from "../protocol.ts";
import { subscriptionHeaders } from "../sign-in/subscription-token.ts";
import { outputCap } from "../thinking-budget.ts";
import { responsesReader } from "./responses-reader.ts";

const LONGEST_CALL_ID = 64;
const LONGEST_CACHE_KEY = 64;
const LEAST_OUTPUT_CAP = 16;
/** The subscription refuses a request without instructions. */
const PLAIN_INSTRUCTIONS = "You are a helpful assistant.";

export const openaiResponses: Protocol = {
  reader: responsesReader,

  request(model, conversation, options) {
    const { apiKey, maxTokens, temperature } = options;
    const takesTemperature = !model.reasoning && model.compat?.supportsTemperature !== false;
    const body = {
      ...bodyOf(model, conversation, options),
      ...(maxTokens !== undefined && { max_output_tokens: Math.max(outputCap(model, options), LEAST_OUTPUT_CAP) }),
      ...(takesTemperature && temperature !== undefined && { temperature }),
    };
    return {
      path: "/responses",
      headers: { ...(apiKey !== undefined && { authorization: `Bearer ${apiKey}` }) },
      body,
    };
  },
};

/** The same wire as the ChatGPT subscription serves it: without an output cap or a temperature. */
export const codexResponses: Protocol = {
  reader: responsesReader,

  request: (model, conversation, options) => ({
    path: "/codex/responses",
    headers: subscriptionHeaders(options.apiKey ?? ""),
    body: { instructions: PLAIN_INSTRUCTIONS, ...bodyOf(model, conversation, options) },
  }),
};

function bodyOf(model: Model, { systemPrompt, messages, tools = [] }: Conversation, options: CallOptions): JsonObject {
  const { forcedTool, sessionId, cacheRetention } = options;
  const level = offeredLevel(model, options.reasoning);
  return {
    model: model.id,
    stream: true,
    // Nothing stays with the provider, so reasoning has to come back to us in order to be continued.
    store: false,
    ...(model.reasoning && { include: ["reasoning.encrypted_content"] }),
    ...(systemPrompt && { instructions: systemPrompt }),
    input: historyFor(model, messages, LONGEST_CALL_ID).flatMap(itemsOf),
    ...(tools.length > 0 && {
      tools: tools.map(({ name, description, parameters }) => ({
        type: "function",
        name,
        description,
        parameters,
        strict: false,
      })),
    }),
    ...(forcedTool !== undefined && { tool_choice: { type: "function", name: forcedTool } }),
    ...(level !== undefined && {
      reasoning: level === "off" ? { effort: "none" } : { effort: level, summary: "auto" },
    }),
    ...(sessionId && cacheRetention !== "none" && { prompt_cache_key: sessionId.slice(0, LONGEST_CACHE_KEY) }),
  };
}

function itemsOf(message: Message): JsonObject[] {
  if (message.role === "assistant") {
    // Reasoning that nothing follows, as in an answer that reached its cap, is refused.
    const end = message.content.findLastIndex(({ type }) => type !== "thinking") + 1;
    return message.content.slice(0, end).flatMap(answerItems);
  }
  const content = message.content.map(inputPart);
  if (message.role === "user") return content.length > 0 ? [{ role: "user", content }] : [];
  const texts = message.content.flatMap((block) => (block.type === "text" ? block.text : []));
  const output = texts.length === content.length ? texts.join("\n") : content;
  return [{ type: "function_call_output", call_id: message.toolCallId, output }];
}

function inputPart(block: InputBlock): JsonObject {
  if (block.type === "text") return { type: "input_text", text: block.text };
  return { type: "input_image", detail: "auto", image_url: `data:${block.mediaType};base64,${block.data}` };
}

function answerItems(block: AnswerBlock): JsonObject[] {
  if (block.type === "text") {
    return [{ type: "message", role: "assistant", content: [{ type: "output_text", text: block.text }] }];
  }
  if (block.type === "tool-call") {
    const input = JSON.stringify(toolInput(block.arguments));
    return [{ type: "function_call", call_id: block.id, name: block.name, arguments: input }];
  }
  const sealed = parseObject(block.signature ?? "");
  const summary = block.thinking === "" ? [] : [{ type: "summary_text", text: block.thinking }];
  return sealed === undefined ? [] : [{ ...sealed, type: "reasoning", summary }];
}
