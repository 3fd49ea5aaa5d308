/*
 * Translates the gateway's chat messages into the history that the multi-provider client takes.
 * System messages leave the sequence and are joined into one prompt, while the others keep their
 * order. An assistant turn is rebuilt from its thinking, text and tool calls, and the prefix
 * digest saved with its thinking is returned beside the messages, keyed by the rebuilt object.
 */
import { wireToolName } from "@quorvane-ai/kiv-llm/wire";
import type { AssistantMessage, InputBlock, Message, ThinkingBlock } from "@quorvane-ai/kiv-llm-client";
import { chatContentText, type ChatMessage, type ReasoningReplay } from "../wire/chat-message.ts";

export interface ClientHistory {
  systemPrompt?: string;
  messages: Message[];
  digests: Map<AssistantMessage, string>;
}

/** The gateway's messages as the multi-provider client takes them for one protocol and model. */
export function clientHistoryOf(chat: readonly ChatMessage[], api: string, model: string): ClientHistory {
  const instructions: string[] = [];
  const messages: Message[] = [];
  const digests = new Map<AssistantMessage, string>();
  for (const message of chat) {
    const { role, content, tool_call_id = "", reasoning_replay: replay } = message;
    if (role === "system") {
      instructions.push(chatContentText(content));
    } else if (role === "user") {
      messages.push({ role, content: inputBlocks(content) });
    } else if (role === "tool") {
      messages.push({ role, toolCallId: tool_call_id, content: inputBlocks(content) });
    } else {
      const answer = assistantOf(message, api, model);
      // The key is the very object pushed below; a copy of it would no longer find its digest.
      if (replay?.prefix !== undefined) digests.set(answer, replay.prefix);
      messages.push(answer);
    }
  }
  // Empty system messages are dropped before joining, so they leave no blank gaps, and without any
  // instruction the prompt is undefined rather than "".
  return { systemPrompt: instructions.filter(Boolean).join("\n\n") || undefined, messages, digests };
}

/** Thinking goes back only to the model and the protocol that it came from. */
export function thinkingOf(replay: ReasoningReplay | undefined, api: string, model: string): ThinkingBlock[] {
  // A missing replay ends here too, as its kind can't equal `api`.
  if (replay?.kind !== api || replay.model !== model) return [];
  return replay.blocks.map(({ thinking, signature, redacted }) => ({
    type: "thinking",
    thinking,
    ...(signature !== undefined && { signature }),
    ...(redacted && { redacted }),
  }));
}

function assistantOf(
  { content, tool_calls = [], reasoning_replay }: ChatMessage,
  api: string,
  model: string,
): AssistantMessage {
  // Past calls get the same wire names under which `declaredTools` declares the tools, so history
  // and declaration agree.
  const calls = tool_calls.map(
    ({ id, name, input }) =>
      ({ type: "tool-call", id, name: wireToolName(name), arguments: JSON.stringify(input) }) as const,
  );
  const text = { type: "text", text: chatContentText(content) } as const;
  // Thinking comes first, then text, then calls. The text block is there even when the turn had
  // only calls.
  return { role: "assistant", api, model, content: [...thinkingOf(reasoning_replay, api, model), text, ...calls] };
}

function inputBlocks(content: ChatMessage["content"]): InputBlock[] {
  if (typeof content === "string") return [{ type: "text", text: content }];
  return content.map((part) =>
    part.type === "text" ? { type: "text", text: part.text } : { type: "image", mediaType: part.mime, data: part.data },
  );
}
