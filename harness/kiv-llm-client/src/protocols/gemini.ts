/*
 * Builds a streamed Gemini request from a conversation and pairs it with the reader for its
 * events. The fitted history is folded into turns, each a role with a list of parts, while the
 * system prompt, the tools and the generation settings stand beside them in the body. The model's
 * name goes into the path instead.
 */
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import type { AnswerBlock, InputBlock, Message, Tool, ToolResultMessage } from "../conversation.ts";
import { FILLER_TEXT, historyFor, joinedText, toolInput } from "../history.ts";
import { type Model, offeredLevel } from "../model.ts";
import type { CallOptions, Protocol } from "../protocol.ts";
import { outputCap, thinkingBudget } from "../thinking-budget.ts";
import { withImagesAfterRounds } from "../tool-rounds.ts";
import { geminiReader } from "./gemini-reader.ts";

const LONGEST_CALL_ID = 64;
/** The first call of a step must be signed. This is Google's word for a call that another model made. */
const FOREIGN_SIGNATURE = "skip_thought_signature_validator";

export const googleGenerativeAi: Protocol = {
  reader: geminiReader,

  request(model, { systemPrompt = "", messages, tools = [] }, options) {
    const { forcedTool, maxTokens, temperature } = options;
    const thinkingConfig = thinkingConfigOf(model, options);
    const body = {
      ...(systemPrompt.trim() !== "" && { systemInstruction: { parts: [{ text: systemPrompt }] } }),
      contents: contentsOf(withImagesAfterRounds(historyFor(model, messages, LONGEST_CALL_ID))),
      ...(tools.length > 0 && { tools: [{ functionDeclarations: tools.map(declaration) }] }),
      ...(forcedTool !== undefined && {
        toolConfig: { functionCallingConfig: { mode: "ANY", allowedFunctionNames: [forcedTool] } },
      }),
      generationConfig: {
        ...(maxTokens !== undefined && { maxOutputTokens: outputCap(model, options) }),
        ...(temperature !== undefined && model.compat?.supportsTemperature !== false && { temperature }),
        ...(thinkingConfig !== undefined && { thinkingConfig }),
      },
    };
    // The path brings its own "models/", so that prefix is cut from the id. Encoding keeps a slash
    // that remains from opening another path segment: "a/b" becomes "a%2Fb".
    const name = encodeURIComponent(model.id.replace(/^models\//, ""));
    return { path: `/models/${name}:streamGenerateContent?alt=sse`, body };
  },
};

/**
 * "off" is checked before the adaptive switch, so it sends a budget of 0 to adaptive models too.
 * Otherwise an adaptive model gets the level by name, "low" as "LOW". Without an offered level
 * even an adaptive model falls through to the budget, which is left out when there is none.
 */
function thinkingConfigOf(model: Model, options: CallOptions): JsonObject | undefined {
  if (!model.reasoning) return undefined;
  const level = offeredLevel(model, options.reasoning);
  if (level === "off") return { thinkingBudget: 0 };
  if (level !== undefined && model.compat?.adaptiveThinking) {
    return { includeThoughts: true, thinkingLevel: level.toUpperCase() };
  }
  const budget = thinkingBudget(model, options);
  return { includeThoughts: true, ...(budget !== undefined && { thinkingBudget: budget }) };
}

/** `parameters` would take only a small part of JSON Schema. */
function declaration({ name, description, parameters }: Tool): JsonObject {
  return { name, description, parametersJsonSchema: parameters };
}

/** The results of a round make one turn, which holds nothing else. */
function contentsOf(messages: readonly Message[]): JsonObject[] {
  const turns: { role: Message["role"]; parts: JsonObject[] }[] = [];
  for (const message of messages) {
    const parts = partsOf(message);
    const last = turns.at(-1);
    // Roles are compared before they are mapped to the wire's two. Two tool results followed by a
    // user message thus make two turns, both sent as "user". A message without parts opens no
    // turn, so its neighbours can still merge.
    if (last?.role === message.role) last.parts.push(...parts);
    else if (parts.length > 0) turns.push({ role: message.role, parts });
  }
  if (turns[0]?.role === "assistant") turns.unshift({ role: "user", parts: [{ text: FILLER_TEXT }] });
  return turns.map(({ role, parts }) => ({ role: role === "assistant" ? "model" : "user", parts }));
}

function partsOf(message: Message): JsonObject[] {
  if (message.role === "tool") return [resultPart(message)];
  if (message.role !== "assistant") return message.content.map(wirePart);
  const firstCall = message.content.find(({ type }) => type === "tool-call");
  return message.content.map((block) => {
    const thoughtSignature = block.signature ?? (block === firstCall ? FOREIGN_SIGNATURE : undefined);
    return { ...wirePart(block), ...(thoughtSignature !== undefined && { thoughtSignature }) };
  });
}

/**
 * The wire wants an object as the response, so the text is wrapped, and the key tells the model
 * whether the tool failed.
 */
function resultPart({ toolCallId, toolName = "", content, isError }: ToolResultMessage): JsonObject {
  const response = { [isError ? "error" : "output"]: joinedText(content) };
  return { functionResponse: { id: toolCallId, name: toolName, response } };
}

/**
 * Thinking is marked with the same `thought` flag by which the reader tells it from text. After
 * the three checks only a tool call is left, and blank arguments become an empty object.
 */
function wirePart(block: InputBlock | AnswerBlock): JsonObject {
  if (block.type === "text") return { text: block.text };
  if (block.type === "thinking") return { text: block.thinking, thought: true };
  if (block.type === "image") return { inlineData: { mimeType: block.mediaType, data: block.data } };
  return { functionCall: { id: block.id, name: block.name, args: toolInput(block.arguments) } };
}
