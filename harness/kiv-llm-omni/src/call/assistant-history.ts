import { type AssistantMessage, type ContentBlock, isModelSource, LlmError } from "@quorvane-ai/kiv-llm";
import type { AnswerBlock, AssistantMessage as ClientAnswer } from "@quorvane-ai/kiv-llm-client";
import { isJsonObject, type JsonObject, type JsonValue } from "@quorvane-ai/kiv-util-values";
import { unsupportedContent } from "./failure.ts";

const KIND = "omni";
const VERSION = 1;
/** No protocol has this name, so that no wire takes the message for its own. */
const FOREIGN_API = "kiv-foreign";

/** An earlier answer as the client takes it, and the digest of the prompt that it followed. */
export interface EarlierAnswer {
  readonly message: ClientAnswer;
  readonly prefixDigest?: string;
}

/** What the session's message doesn't tell of an answer, with one entry for each of its blocks. */
export function replayStateOf({ api, model, content }: ClientAnswer, prefixDigest: string | undefined): JsonObject {
  return {
    response: { kind: KIND, version: VERSION, api, model, ...(prefixDigest !== undefined && { prefixDigest }) },
    blocks: content.map((block) => ({
      type: block.type,
      ...(block.signature !== undefined && { signature: block.signature }),
      ...(block.type === "thinking" && block.redacted && { redacted: true }),
    })),
  };
}

/** `onDegraded` hears of a replay state that can't be used. The message goes without its signatures then. */
export function earlierAnswer(
  message: AssistantMessage,
  provider: string,
  onDegraded: (reason: string) => void,
): EarlierAnswer {
  const { source } = message;
  const model = isModelSource(source) ? source.model : "";
  const foreign: ClientAnswer = {
    role: "assistant",
    api: FOREIGN_API,
    model,
    content: message.content.flatMap(answerBlock),
  };
  // Another route may have the same protocol and model, but what it signed is good only for its own account.
  if (!isModelSource(source) || source.replayState === undefined || source.provider !== provider) {
    return { message: foreign };
  }
  try {
    return replayed(foreign, source.replayState);
  } catch (error) {
    if (!(error instanceof LlmError) || error.code !== "INVALID_REPLAY_STATE") throw error;
    onDegraded(error.message);
    return { message: foreign };
  }
}

function answerBlock(block: ContentBlock): AnswerBlock[] {
  switch (block.type) {
    case "text":
      return [{ type: "text", text: block.text }];
    case "reasoning":
      return [{ type: "thinking", thinking: block.text }];
    case "tool-call":
      return [{ type: "tool-call", id: block.id, name: block.name, arguments: block.arguments }];
    case "image":
      throw unsupportedContent("omni chat history cannot represent structured assistant image output");
    default:
      return [];
  }
}

function replayed(unsigned: ClientAnswer, state: JsonValue): EarlierAnswer {
  if (!isJsonObject(state) || !isJsonObject(state.response)) throw invalid("state is not an object");
  const { kind, version, api, model, prefixDigest } = state.response;
  if (kind !== KIND || version !== VERSION || typeof api !== "string") throw invalid("unsupported kind or version");
  if (model !== unsigned.model) throw invalid("model does not match assistant source model");
  const { blocks } = state;
  if (!Array.isArray(blocks) || blocks.length !== unsigned.content.length) throw invalid("block count mismatch");
  return {
    message: { ...unsigned, api, content: unsigned.content.map((block, position) => signed(block, blocks[position])) },
    ...(typeof prefixDigest === "string" && { prefixDigest }),
  };
}

function signed(block: AnswerBlock, entry: JsonValue | undefined): AnswerBlock {
  if (!isJsonObject(entry) || entry.type !== block.type) throw invalid("block type mismatch");
  const { signature, redacted } = entry;
  if (signature === undefined) return block;
  if (typeof signature !== "string") throw invalid("invalid signature");
  return { ...block, signature, ...(block.type === "thinking" && redacted === true && { redacted }) };
}

function invalid(detail: string): LlmError {
  return new LlmError(`omni replay: ${detail}`, "INVALID_REPLAY_STATE");
}
