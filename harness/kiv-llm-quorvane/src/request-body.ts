import type { CallOptions, ToolDeclaration } from "@quorvane-ai/kiv-llm";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import type { Conversation } from "./conversation.ts";

/** How many tokens of an answer may go into reasoning. */
const REASONING_BUDGETS: Readonly<Record<string, number>> = { low: 2000, high: 16_000, max: 30_000 };
/** The API takes no smaller budget. */
const LEAST_REASONING_BUDGET = 1024;

/** The request without the fields that extensions add. */
export function requestBody(options: CallOptions, conversation: Conversation, maxTokens: number): JsonObject {
  const { model, tools = [], stop = [], temperature, reasoningEffort } = options;
  const { system, messages } = conversation;
  return {
    model,
    max_tokens: maxTokens,
    stream: true,
    ...(system !== undefined && { system }),
    messages: messages as unknown as JsonObject[],
    ...(tools.length > 0 && { tools: tools.map(wireTool) }),
    ...(stop.length > 0 && { stop_sequences: [...stop] }),
    ...samplingFields(reasoningEffort, maxTokens, temperature),
  };
}

/** A model that reasons takes no temperature. */
export function samplingFields(effort: string | undefined, maxTokens: number, temperature?: number): JsonObject {
  const budget = Math.min(REASONING_BUDGETS[effort ?? "off"] ?? 0, Math.floor(maxTokens / 2));
  if (budget >= LEAST_REASONING_BUDGET) return { thinking: { type: "enabled", budget_tokens: budget } };
  return temperature === undefined ? {} : { temperature };
}

function wireTool({ name, description, parameters }: ToolDeclaration): JsonObject {
  return { name, description, input_schema: parameters };
}
