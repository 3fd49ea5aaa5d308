import { WireCallIds, wireToolName } from "@quorvane-ai/kiv-llm/wire";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import type { AnswerBlock, InputBlock, Message } from "./conversation.ts";
import { parseObject } from "./json-members.ts";
import type { Model } from "./model.ts";

const UNSEEN_IMAGE: InputBlock = { type: "text", text: "(an image that this model can't see)" };

/**
 * A history as this model can take it, whoever produced it: with valid tool names and unique call ids, without blank
 * texts, and without thinking that it didn't sign itself. Each message depends only on those before it, so that a
 * growing conversation keeps its prefix.
 */
export function historyFor(model: Model, messages: readonly Message[], longestCallId: number): Message[] {
  const ids = new WireCallIds(longestCallId);
  return messages.map((message): Message => {
    if (message.role !== "assistant") {
      const content = message.content.filter(hasWords).map((block) => visibleTo(model, block));
      if (message.role === "user") return { ...message, content };
      return { ...message, content, toolCallId: ids.forResult(message.toolCallId) };
    }
    const isOwn = message.api === model.api && message.model === model.id;
    const content = message.content
      .filter((block) => (block.type === "thinking" ? isOwn && Boolean(block.signature) : hasWords(block)))
      .map((block) =>
        block.type === "tool-call" ? { ...block, id: ids.forCall(block.id), name: wireToolName(block.name) } : block,
      );
    return { ...message, content };
  });
}

/**
 * The arguments of a call as an object. Those that were cut short or are no object stay readable for the model;
 * refusing them would block every later request of the conversation.
 */
export function toolInput(text: string, unparsedKey = "arguments"): JsonObject {
  return text.trim() === "" ? {} : (parseObject(text) ?? { [unparsedKey]: text });
}

function hasWords(block: InputBlock | AnswerBlock): boolean {
  return block.type !== "text" || block.text.trim() !== "";
}

function visibleTo({ input }: Model, block: InputBlock): InputBlock {
  return block.type === "image" && !input.includes("image") ? UNSEEN_IMAGE : block;
}
