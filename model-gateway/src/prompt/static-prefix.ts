import { GatewayError } from "../errors.ts";
import { sha256Hex } from "../sha256.ts";
import type { ChatMessage } from "../wire/chat-message.ts";
import type { ToolsetDigest } from "./step-facts.ts";

/** How many messages at the start stay the same from step to step, so that a provider can cache them. */
export function staticPrefixLength(
  messages: readonly ChatMessage[],
  cache_breakpoints: readonly number[] = [],
): number {
  const [breakpoint] = cache_breakpoints;
  if (breakpoint === undefined) {
    const firstOther = messages.findIndex(({ role }) => role !== "system");
    return firstOther < 0 ? messages.length : firstOther;
  }
  if (Number.isInteger(breakpoint) && breakpoint >= 0 && breakpoint <= messages.length) return breakpoint;
  throw new GatewayError("invalid_input", "cache_breakpoints[0] out of range", {
    breakpoint,
    messages: messages.length,
  });
}

/** Covers the tools too, since they stand before the conversation in a provider's prompt. */
export function staticPrefixHash(
  messages: readonly ChatMessage[],
  cache_breakpoints: readonly number[] | undefined,
  toolset: ToolsetDigest,
): string {
  const prefix = messages.slice(0, staticPrefixLength(messages, cache_breakpoints));
  if (prefix.length === 0) return "";
  return sha256Hex([toolset.fp, ...prefix.map(messageWire)].join("\n")).slice(0, 16);
}

/** A message as one text. What differs least between two requests comes first. */
export function messageWire({ role, name, tool_call_id, reasoning, content, tool_calls }: ChatMessage): string {
  return JSON.stringify({ role, name, tool_call_id, reasoning, content, tool_calls });
}
