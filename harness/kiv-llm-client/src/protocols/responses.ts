/*
 * Builds requests for the Responses wire in two forms that share bodyOf and the reader. The first
 * adds an output cap, a temperature and cache retention where they apply, and the second adds
 * fallback instructions. bodyOf flattens the history into a list of items, in which one message
 * may become several items or none. Reasoning makes a round trip: the reader packs it into a
 * signature, and answerItems unpacks it for the next request.
 */
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import type { AnswerBlock, Conversation, InputBlock, Message, SystemMessage, Tool } from "../conversation.ts";
import { dataUrl, historyFor, joinedText, leadingTools, toolInput } from "../history.ts";
import { parseObject } from "../json-members.ts";
import { type Model, offeredLevel } from "../model.ts";
import type { CallOptions, Protocol } from "../protocol.ts";
import { outputCap } from "../thinking-budget.ts";
import { cacheKeyField, cacheRetentionField } from "./openai-common.ts";
import { responsesReader } from "./responses-reader.ts";

const LONGEST_CALL_ID = 64;
/**
 * A smaller cap is raised to this: an outputCap of 5 is sent as 16.
 */
const LEAST_OUTPUT_CAP = 16;
/** The subscription refuses a request without instructions. */
const PLAIN_INSTRUCTIONS = "You are a helpful assistant.";

/** Azure serves the same wire below a resource's "/openai/v1". Only the key travels otherwise. */
export const openaiResponses: Protocol = {
  reader: responsesReader,

  request(model, conversation, options) {
    const { maxTokens, temperature } = options;
    // Unlike the Messages protocol, this goes by the model's ability to reason and not by the
    // level asked for in this call.
    const takesTemperature = !model.reasoning && model.compat?.supportsTemperature !== false;
    const body = {
      ...bodyOf(model, conversation, options),
      ...(maxTokens !== undefined && { max_output_tokens: Math.max(outputCap(model, options), LEAST_OUTPUT_CAP) }),
      ...(takesTemperature && temperature !== undefined && { temperature }),
      ...cacheRetentionField(model, options),
    };
    return { path: "/responses", body };
  },
};

/** The same wire as the ChatGPT subscription serves it: without an output cap or a temperature. */
export const codexResponses: Protocol = {
  reader: responsesReader,

  // The order of the spread matters: a system prompt in bodyOf replaces the plain instructions. An
  // empty prompt adds no field there, so the plain ones remain.
  request: (model, conversation, options) => ({
    path: "/codex/responses",
    body: { instructions: PLAIN_INSTRUCTIONS, ...bodyOf(model, conversation, options) },
  }),
};

function bodyOf(model: Model, conversation: Conversation, options: CallOptions): JsonObject {
  const { systemPrompt, messages } = conversation;
  const { forcedTool } = options;
  const tools = leadingTools(model, conversation);
  // An undefined level leaves the reasoning field out altogether, while "off" is stated as effort
  // "none".
  const level = offeredLevel(model, options.reasoning);
  return {
    model: model.id,
    stream: true,
    // Nothing stays with the provider, so reasoning has to come back to us in order to be continued.
    store: false,
    ...(model.reasoning && { include: ["reasoning.encrypted_content"] }),
    ...(systemPrompt && { instructions: systemPrompt }),
    input: historyFor(model, messages, LONGEST_CALL_ID).flatMap((message, position) =>
      message.role === "system" ? systemItems(model, message, position) : itemsOf(message),
    ),
    ...(tools.length > 0 && { tools: tools.map(wireTool) }),
    ...(forcedTool !== undefined && { tool_choice: { type: "function", name: forcedTool } }),
    ...(level !== undefined && {
      reasoning: level === "off" ? { effort: "none" } : { effort: level, summary: "auto" },
    }),
    ...cacheKeyField(options),
  };
}

function wireTool({ name, description, parameters }: Tool): JsonObject {
  return { type: "function", name, description, parameters, strict: false };
}

function systemItems(model: Model, { content, addedTools = [] }: SystemMessage, position: number): JsonObject[] {
  // A system message without content yields no developer item, though its added tools are still
  // sent.
  const words = content.length > 0 ? [{ role: "developer", content: content.map(inputPart) }] : [];
  if (addedTools.length === 0) return words;
  const tools = addedTools.map(wireTool);
  if (model.compat?.supportsAdditionalTools) return [{ type: "additional_tools", role: "developer", tools }, ...words];
  // Otherwise tools can only be found, so the history tells of a search that found them.
  const search = { call_id: `tool_search_${position}`, execution: "client", status: "completed" };
  // Call and output are tied by one call_id made from the message's position in the history.
  // Position 3 gives "tool_search_3", so two such messages in one request can't share an id.
  return [
    { type: "tool_search_call", ...search, arguments: { query: addedTools.map(({ name }) => name).join(" ") } },
    { type: "tool_search_output", ...search, tools: tools.map((tool) => ({ ...tool, defer_loading: true })) },
    ...words,
  ];
}

function itemsOf(message: Exclude<Message, SystemMessage>): JsonObject[] {
  if (message.role === "assistant") {
    // Reasoning that nothing follows, as in an answer that reached its cap, is refused.
    const end = message.content.findLastIndex(({ type }) => type !== "thinking") + 1;
    // For [text, thinking] the end is 1 and the trailing thinking is dropped. With thinking alone,
    // findLastIndex gives -1, the end is 0 and the message yields no items.
    return message.content.slice(0, end).flatMap(answerItems);
  }
  const content = message.content.map(inputPart);
  // A user message without content is left out entirely, whereas a tool result is sent even when
  // empty, so that its call keeps an answer.
  if (message.role === "user") return content.length > 0 ? [{ role: "user", content }] : [];
  // Plain text goes as one string. A single image among the blocks makes the whole output a list
  // of parts.
  const output = message.content.every(({ type }) => type === "text") ? joinedText(message.content) : content;
  return [{ type: "function_call_output", call_id: message.toolCallId, output }];
}

function inputPart(block: InputBlock): JsonObject {
  if (block.type === "text") return { type: "input_text", text: block.text };
  return { type: "input_image", detail: "auto", image_url: dataUrl(block) };
}

function answerItems(block: AnswerBlock): JsonObject[] {
  if (block.type === "text") {
    return [{ type: "message", role: "assistant", content: [{ type: "output_text", text: block.text }] }];
  }
  if (block.type === "tool-call") {
    // The stored arguments pass through toolInput before they become a string again, so the wire
    // gets JSON written here and not the raw text of the stream.
    const input = JSON.stringify(toolInput(block.arguments));
    return [{ type: "function_call", call_id: block.id, name: block.name, arguments: input }];
  }
  // The signature is the JSON that endItem wrote in responses-reader.ts. Thinking whose signature
  // doesn't parse to an object, as after a change of provider, is left out of the request.
  const sealed = parseObject(block.signature ?? "");
  const summary = block.thinking === "" ? [] : [{ type: "summary_text", text: block.thinking }];
  // The type and summary come after the spread, so they win over fields of the same name in the
  // parsed signature.
  return sealed === undefined ? [] : [{ ...sealed, type: "reasoning", summary }];
}
