import type { JsonObject } from "@plenvaro/contracts";
import type { CompletionHints } from "../call.ts";

/** Each family has a switch of its own, and a strict endpoint refuses the others'. */
const THINKING_OFF: readonly (readonly [family: RegExp, fields: JsonObject])[] = [
  [/quorvane|^(?:glm|kimi|doubao)/, { thinking: { type: "disabled" } }],
  [/^(?:qwen|qwq)/, { enable_thinking: false }],
];

/** Without the "vendor/" that routers put before it. */
function bareModelId(model: string): string {
  return model.slice(model.lastIndexOf("/") + 1).toLowerCase();
}

/** OpenAI's reasoning models. They refuse `max_tokens`, and every temperature but their default. */
export function usesMaxCompletionTokens(model: string): boolean {
  return /^(?:o\d|gpt-5)/.test(bareModelId(model));
}

export function thinkingOffFields(model: string): JsonObject {
  const id = bareModelId(model);
  return THINKING_OFF.find(([family]) => family.test(id))?.[1] ?? {};
}

/** The hints that this model accepts, as fields of a chat-completions request. */
export function hintFields(model: string, hints: CompletionHints, sendReasoningEffort = false): JsonObject {
  const { max_output_tokens, thinking, temperature, reasoning_effort } = hints;
  const reasons = usesMaxCompletionTokens(model);
  const fields: JsonObject = {};
  if (max_output_tokens !== undefined) fields[reasons ? "max_completion_tokens" : "max_tokens"] = max_output_tokens;
  if (thinking === "off") Object.assign(fields, thinkingOffFields(model));
  if (temperature !== undefined && !reasons) fields.temperature = temperature;
  if (sendReasoningEffort && thinking !== "off" && reasoning_effort !== undefined) {
    fields.reasoning_effort = reasoning_effort;
  }
  return fields;
}

/** What an endpoint declares about a model. */
export interface RouteFacts {
  efforts?: readonly string[];
}

/** The effort that the caller asked for, else the default one, if the model offers it. */
export function routeEffortOf(
  facts: RouteFacts | undefined,
  hints: CompletionHints,
  defaultEffort?: () => string | undefined,
): string | undefined {
  if (!facts?.efforts?.length || hints.thinking === "off") return undefined;
  const effort = hints.reasoning_effort ?? defaultEffort?.();
  return effort !== undefined && effort !== "off" && facts.efforts.includes(effort) ? effort : undefined;
}

/** One key for all spellings of an endpoint. Nothing for a template or for what is no address. */
export function routeKey(baseUrl: string): string | undefined {
  const url = baseUrl.includes("{") ? null : URL.parse(baseUrl.trim());
  return url ? `${url.protocol}//${url.host.toLowerCase()}${withoutTrailingSlashes(url.pathname)}` : undefined;
}

export function withoutTrailingSlashes(address: string): string {
  let end = address.length;
  while (address[end - 1] === "/") end -= 1;
  return address.slice(0, end);
}
