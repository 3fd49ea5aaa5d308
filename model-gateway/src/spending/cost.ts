import { type ModelRef, priceKey, type ProviderCompletion, type ProviderRequest, type TokenUsage } from "../call.ts";
import { entryOf, type GatewayPolicy, type ModelPrice } from "../policy.ts";
import { chatContentText, type ChatMessage, type ToolSpec } from "../wire/chat-message.ts";

export const DEFAULT_CHARS_PER_TOKEN = 4;
export const DEFAULT_EXPECTED_OUTPUT_TOKENS = 512;
/** Writing a token to the cache costs this many times its input price. */
export const CACHE_WRITE_MULTIPLIER = 1.25;

const FREE: ModelPrice = { in: 0, out: 0, cached: 0 };

export function priceFor(policy: GatewayPolicy, ref: ModelRef): ModelPrice {
  return entryOf(policy.prices, priceKey(ref)) ?? FREE;
}

export function costOf(price: ModelPrice, usage: TokenUsage): number {
  const input = Math.max(0, usage.input_tokens);
  const cached = clamp(usage.cached_tokens, 0, input);
  const written = clamp(usage.cache_write_tokens ?? 0, 0, input - cached);
  const fresh = input - cached - written;
  const prompt = (fresh + written * CACHE_WRITE_MULTIPLIER) * price.in + cached * price.cached;
  return (prompt + Math.max(0, usage.output_tokens) * price.out) / 1_000_000;
}

/** Counts on no help from the cache. */
export function estimateCost(price: ModelPrice, input_tokens: number, output_tokens: number): number {
  return costOf(price, { input_tokens, output_tokens, cached_tokens: 0 });
}

export function estimateInputTokens(
  messages: readonly ChatMessage[],
  tools: readonly ToolSpec[] = [],
  chars_per_token = DEFAULT_CHARS_PER_TOKEN,
): number {
  let chars = 0;
  for (const { role, content, name = "" } of messages)
    chars += role.length + chatContentText(content).length + name.length;
  for (const tool of tools) chars += toolChars(tool);
  return Math.ceil(chars / chars_per_token);
}

/** Every step of a run is estimated with the same tools, and their schemas are most of the request. */
const charsByTool = new WeakMap<ToolSpec, number>();

function toolChars(tool: ToolSpec): number {
  const { name, description, input_schema = null } = tool;
  const chars = charsByTool.get(tool) ?? name.length + description.length + JSON.stringify(input_schema).length;
  charsByTool.set(tool, chars);
  return chars;
}

export function estimateTextTokens(text: string, chars_per_token = DEFAULT_CHARS_PER_TOKEN): number {
  return Math.ceil(text.length / chars_per_token);
}

/** For a call whose tokens nobody counted, and which no budget would see otherwise. `written` is the model's output. */
export function estimatedUsage({ messages, tools }: ProviderRequest, written: string): TokenUsage {
  return {
    input_tokens: estimateInputTokens(messages, tools),
    output_tokens: estimateTextTokens(written),
    cached_tokens: 0,
  };
}

/** Some endpoints report zeros where they don't count. */
export function usageToBook(request: ProviderRequest, answer: ProviderCompletion): TokenUsage {
  const { usage, text, reasoning = "", tool_calls = [] } = answer;
  if (usage.input_tokens > 0 || usage.output_tokens > 0) return usage;
  return estimatedUsage(request, text + reasoning + tool_calls.map(({ input }) => JSON.stringify(input)).join(""));
}

export function clamp(value: number, least: number, most: number): number {
  return Math.min(Math.max(value, least), most);
}
