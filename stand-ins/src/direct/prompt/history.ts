import { type ChatMessage, estimateInputTokens, type ToolSpec } from "@plenvaro/model-gateway";

export const CHARS_PER_TOKEN = 4;
export const COMPACT_PLACEHOLDER = "[这条较早的工具结果已清掉，以腾出上下文；还要用就再调一次]";

/** The gateway's estimate, and the arguments of the tool calls, which that leaves out. */
export function historyTokens(messages: ChatMessage[], tools: ToolSpec[]): number {
  const calls = messages.flatMap(({ tool_calls = [] }) => tool_calls);
  const argumentChars = calls.reduce((sum, { input }) => sum + JSON.stringify(input).length, 0);
  return estimateInputTokens(messages, tools, CHARS_PER_TOKEN) + Math.ceil(argumentChars / CHARS_PER_TOKEN);
}

/** Clears tool results, the oldest first, until the history fits. Each stays as a message: its call needs an answer. */
export function compactHistory(
  history: readonly ChatMessage[],
  tools: ToolSpec[],
  tokenLimit: number,
  targetRatio = 1,
): { messages: ChatMessage[]; compacted: number } {
  const target = Math.floor(tokenLimit * targetRatio);
  const messages = [...history];
  let compacted = 0;
  for (const [index, message] of history.entries()) {
    if (message.role !== "tool" || message.content === COMPACT_PLACEHOLDER) continue;
    if (historyTokens(messages, tools) <= target) break;
    messages[index] = { ...message, content: COMPACT_PLACEHOLDER };
    compacted += 1;
  }
  return { messages, compacted };
}
