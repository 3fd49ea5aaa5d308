import { type AssistantMessage, type ContentBlock, LlmError, parseArguments } from "@quorvane-ai/kiv-llm";
import { type WireCallIds, wireToolName } from "@quorvane-ai/kiv-llm/wire";
import { isJsonObject, type JsonObject } from "@quorvane-ai/kiv-util-values";
import { type ReplayEntry, validateReplay } from "./replay-state.ts";
import type { WireAssistantBlock } from "./wire-block.ts";

const LONGEST_TOOL_NAME = 128;

/** Called for a replay state that can't be used. The message goes out without signatures then. */
export type ReplayDegraded = (message: AssistantMessage, error: LlmError) => void;

/** An earlier answer as it goes back to the provider. */
export function assistant(
  message: AssistantMessage,
  model: string,
  callIds: WireCallIds,
  onReplayDegrade: ReplayDegraded,
): WireAssistantBlock[] {
  const replay = usableReplay(message, model, onReplayDegrade);
  return message.content.flatMap((block, position) => wireBlock(block, replay?.[position], callIds));
}

function usableReplay(
  message: AssistantMessage,
  model: string,
  onReplayDegrade: ReplayDegraded,
): readonly ReplayEntry[] | undefined {
  try {
    return validateReplay(message, model);
  } catch (error) {
    if (!(error instanceof LlmError)) throw error;
    onReplayDegrade(message, error);
    return undefined;
  }
}

function wireBlock(block: ContentBlock, replay: ReplayEntry | undefined, callIds: WireCallIds): WireAssistantBlock[] {
  switch (block.type) {
    case "text":
      // The API refuses blank text.
      return block.text.trim() === "" ? [] : [{ type: "text", text: block.text }];
    case "reasoning": {
      const signature = replay?.signature;
      return [{ type: "thinking", thinking: block.text, ...(signature !== undefined && { signature }) }];
    }
    case "tool-call": {
      // A model can call a name that no tool has, and that the API would refuse in every later request.
      const name = wireToolName(block.name, LONGEST_TOOL_NAME);
      return [{ type: "tool_use", id: callIds.forCall(block.id), name, input: toolInput(block.arguments) }];
    }
    default:
      throw new LlmError(`Quorvane Messages does not support ${block.type} in an answer`, "UNSUPPORTED_CONTENT");
  }
}

/**
 * The API takes nothing but an object. Arguments that were cut short or are no object stay readable for the model;
 * refusing them would block every later request of the conversation.
 */
function toolInput(text: string): JsonObject {
  const input = parseArguments(text);
  return isJsonObject(input) ? input : { arguments: text };
}
