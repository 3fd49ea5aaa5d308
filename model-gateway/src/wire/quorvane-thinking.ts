import type { JsonObject } from "@plenvaro/contracts";
import type { ReasoningEffort, ThinkingLevel } from "@plenvaro/contracts/runs";
import type { ChatMessage } from "./chat-message.ts";

const QUORVANE_LEVELS = { fast: "off", standard: "high", deep: "max" } as const;

export function isQuorvaneModel(model: string): boolean {
  return model.toLowerCase().includes("quorvane");
}

/** The effort behind each level of the chooser. Nothing for other vendors' models. */
export function quorvaneThinkingLevelsOf(model: string): Readonly<Record<ThinkingLevel, ReasoningEffort>> | undefined {
  return isQuorvaneModel(model) ? QUORVANE_LEVELS : undefined;
}

export function quorvaneChatEffortFields(model: string, effort?: string, thinking?: "off"): JsonObject {
  const levels = quorvaneThinkingLevelsOf(model);
  if (thinking === "off" || !levels || !Object.values(levels).some((offered) => offered === effort)) return {};
  if (effort === "off") return { thinking: { type: "disabled" } };
  return { thinking: { type: "enabled" }, reasoning_effort: effort };
}

/**
 * A thinking Quorvane model refuses a history in which a turn called tools and has no reasoning, as after a change of
 * models. Such a request goes out without any reasoning, and with thinking off.
 */
export function quorvaneChatHistory(
  model: string,
  messages: ChatMessage[],
  thinking?: "off",
): { messages: ChatMessage[]; thinking_off: boolean } {
  if (!isQuorvaneModel(model)) return { messages, thinking_off: false };
  const filled = messages.map(withReplayedReasoning);
  const missing = filled.some(
    ({ role, tool_calls, reasoning }) => role === "assistant" && tool_calls?.length && !reasoning,
  );
  if (!missing && thinking !== "off") return { messages: filled, thinking_off: false };
  return { messages: filled.map(({ reasoning: _reasoning, ...message }) => message), thinking_off: missing };
}

function withReplayedReasoning(message: ChatMessage): ChatMessage {
  if (message.role !== "assistant" || message.reasoning) return message;
  const blocks = message.reasoning_replay?.blocks ?? [];
  const reasoning = blocks.map(({ thinking, redacted }) => (redacted ? "" : thinking)).join("");
  return reasoning ? { ...message, reasoning } : message;
}
