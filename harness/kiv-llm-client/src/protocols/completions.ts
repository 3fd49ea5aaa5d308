/*
 * Turns a conversation into the body of a streamed chat-completions request and pairs it with the
 * reader for the events that come back. The history is first fitted to the model by `historyFor`,
 * then goes through `withImagesAfterRounds`, and only then is mapped message by message, so the
 * mappers rely on cleaned blocks and ids. Where endpoints differ, the model's compat switches
 * decide, with defaults taken from the model id. No state is kept between requests.
 */
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import type { AssistantMessage, InputBlock, Message, SystemMessage, Tool } from "../conversation.ts";
import { dataUrl, historyFor, joinedText, leadingTools, toolInput } from "../history.ts";
import { type Model, offeredLevel, type ThinkingLevel } from "../model.ts";
import type { Protocol } from "../protocol.ts";
import { outputCap } from "../thinking-budget.ts";
import { withImagesAfterRounds } from "../tool-rounds.ts";
import { completionsReader, REASONING_MEMBERS } from "./completions-reader.ts";
import { cacheKeyField, cacheRetentionField } from "./openai-common.ts";

const LONGEST_CALL_ID = 40;
/** They have dropped `max_tokens`, the temperature and the system role, which compatible endpoints still go by. */
const OPENAI_REASONING_MODEL = /^(?:o\d|gpt-[5-9])/;

export const openaiCompletions: Protocol = {
  reader: completionsReader,

  request(model, conversation, options) {
    const { forcedTool, maxTokens, temperature } = options;
    const isRecent = OPENAI_REASONING_MODEL.test(model.id);
    // A compat member wins, and the id only fills in what is undefined. So "o3" gets
    // `max_completion_tokens`, the developer role and no temperature, while "gpt-4o" gets the
    // opposite. The pattern is anchored, so "openai/o3" counts as not recent.
    const {
      maxTokensField = isRecent ? "max_completion_tokens" : "max_tokens",
      supportsDeveloperRole = isRecent,
      supportsTemperature = !isRecent,
      supportsUsageInStreaming = true,
      supportsCacheOptions = false,
    } = model.compat ?? {};
    const systemRole = supportsDeveloperRole ? "developer" : "system";
    const history = withImagesAfterRounds(historyFor(model, conversation.messages, LONGEST_CALL_ID));
    // Tools left out here reach the model through the `addedTools` of a later system message.
    const tools = leadingTools(model, conversation);
    const body = {
      model: model.id,
      stream: true,
      ...(supportsUsageInStreaming && { stream_options: { include_usage: true } }),
      messages: [
        ...(conversation.systemPrompt ? [{ role: systemRole, content: conversation.systemPrompt }] : []),
        ...history.flatMap((message) => wireMessages(message, model, systemRole)),
      ],
      ...(tools.length > 0 && { tools: tools.map(wireTool) }),
      ...(forcedTool !== undefined && { tool_choice: { type: "function", function: { name: forcedTool } } }),
      ...(maxTokens !== undefined && { [maxTokensField]: outputCap(model, options) }),
      ...(supportsTemperature && temperature !== undefined && { temperature }),
      ...thinkingField(model, offeredLevel(model, options.reasoning)),
      ...(supportsCacheOptions && cacheKeyField(options)),
      ...cacheRetentionField(model, options),
    };
    return { path: "/chat/completions", body };
  },
};

/**
 * An undefined level sends nothing, so the endpoint's default holds. That is also the outcome for
 * a level the model doesn't offer, such as "max" with the usual levels. The first two formats know
 * only on and off, so "low" and "high" look the same there.
 */
function thinkingField({ compat }: Model, level: ThinkingLevel | undefined): JsonObject {
  if (level === undefined) return {};
  const isOn = level !== "off";
  if (compat?.thinkingFormat === "thinking") return { thinking: { type: isOn ? "enabled" : "disabled" } };
  if (compat?.thinkingFormat === "enable_thinking") return { enable_thinking: isOn };
  return { reasoning_effort: isOn ? level : "none" };
}

function wireTool({ name, description, parameters }: Tool): JsonObject {
  return { type: "function", function: { name, description, parameters } };
}

function wireMessages(message: Message, model: Model, systemRole: string): JsonObject[] {
  if (message.role === "assistant") return answerMessages(message, model);
  if (message.role === "system") return systemMessages(message, systemRole);
  const { content } = message;
  // Only texts survive the joining, so images must have left the tool results before this point.
  if (message.role === "tool")
    return [{ role: "tool", tool_call_id: message.toolCallId, content: joinedText(content) }];
  // Dropping blank texts can leave a user message with no content at all.
  if (content.length === 0) return [];
  // Some compatible endpoints take no list of parts.
  const isPlain = content.every(({ type }) => type === "text");
  return [{ role: "user", content: isPlain ? joinedText(content) : content.map(wirePart) }];
}

function wirePart(block: InputBlock): JsonObject {
  if (block.type === "text") return { type: "text", text: block.text };
  return { type: "image_url", image_url: { url: dataUrl(block) } };
}

/**
 * `historyFor` keeps `addedTools` only for models that take late tools, so for others just the
 * text is sent. The declaration goes first and keeps the system role even where instructions go
 * out as developer.
 */
function systemMessages({ content, addedTools = [] }: SystemMessage, role: string): JsonObject[] {
  const messages: JsonObject[] = [];
  if (addedTools.length > 0) messages.push({ role: "system", tools: addedTools.map(wireTool) });
  if (content.length > 0) messages.push({ role, content: joinedText(content) });
  return messages;
}

function answerMessages({ content }: AssistantMessage, { compat }: Model): JsonObject[] {
  const text = joinedText(content);
  // Arguments are parsed and written anew, so that the endpoint gets valid JSON: a blank text
  // becomes `{}`, and a cut `{"a":` becomes an object with that text under "arguments".
  const calls = content
    .filter((block) => block.type === "tool-call")
    .map(({ id, name, arguments: input }) => ({
      id,
      type: "function",
      function: { name, arguments: JSON.stringify(toolInput(input)) },
    }));
  // An answer that holds nothing but thinking is left out.
  if (text === "" && calls.length === 0) return [];
  const thoughts = content.filter((block) => block.type === "thinking");
  const member = REASONING_MEMBERS.find((name) => name === thoughts[0]?.signature);
  // The order of the spreads matters: real thinking has to overwrite the empty
  // `reasoning_content`. The first thought's signature names the member for all of them, and an
  // unknown signature leaves the thoughts out.
  return [
    {
      role: "assistant",
      content: text || null,
      ...(compat?.requiresReasoningContent && { reasoning_content: "" }),
      ...(member !== undefined && { [member]: thoughts.map(({ thinking }) => thinking).join("") }),
      ...(calls.length > 0 && { tool_calls: calls }),
    },
  ];
}
