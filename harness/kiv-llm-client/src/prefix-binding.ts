import { createHash } from "node:crypto";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { AnswerBlock, AssistantMessage, Conversation, Message } from "./conversation.ts";
import type { ProtocolId } from "./model.ts";

/** On this protocol a signature is good only after the very prompt that it was made after. */
export const PREFIX_BOUND_API: ProtocolId = "anthropic-messages";

const SEED = "kiv-llm-client/prefix/1";

/** For each earlier answer, the digest of the prompt that it followed. */
export type PrefixDigests = ReadonlyMap<AssistantMessage, string>;

export interface BoundConversation {
  readonly context: Conversation;
  /** To be recorded for the answer. Absent on the other protocols. */
  readonly digest?: string;
}

/**
 * Drops the signed thinking whose prefix has changed, which the provider would refuse. Under a thinking budget
 * (`manualThinking`) the turn whose tool calls are being answered has to keep its own.
 */
export function bindThinkingToPrefix(
  context: Conversation,
  api: string,
  digests: PrefixDigests,
  manualThinking: boolean,
  onOmitted?: (count: number) => void,
): BoundConversation {
  if (api !== PREFIX_BOUND_API) return { context };
  const kept = manualThinking ? openToolRoundAssistant(context.messages) : -1;
  let digest = chain(SEED, { systemPrompt: context.systemPrompt ?? null, tools: context.tools ?? null });
  let copy: Message[] | undefined;
  let omitted = 0;
  for (const [index, message] of context.messages.entries()) {
    const isBound = message.role === "assistant" && message.api === api && message.content.some(isSignedThinking);
    if (isBound && index !== kept && digests.get(message) !== digest) {
      copy ??= [...context.messages];
      copy[index] = { ...message, content: message.content.filter((block) => !isSignedThinking(block)) };
      omitted += 1;
    }
    digest = chain(digest, copy?.[index] ?? message);
  }
  if (copy === undefined) return { context, digest };
  onOmitted?.(omitted);
  return { context: { ...context, messages: copy }, digest };
}

/** The index of the assistant message after which stand tool results and nothing else, or -1. */
export function openToolRoundAssistant(messages: readonly Message[]): number {
  const index = messages.findLastIndex(({ role }) => role !== "tool");
  return messages[index]?.role === "assistant" && index < messages.length - 1 ? index : -1;
}

function isSignedThinking(block: AnswerBlock): boolean {
  return block.type === "thinking" && Boolean(block.signature);
}

function chain(digest: string, value: unknown): string {
  return createHash("sha256").update(digest).update(JSON.stringify(value, sortedMembers)).digest("hex");
}

/** A message that was stored and read back may have its members in another order. */
function sortedMembers(_name: string, value: unknown): unknown {
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)));
}
