/*
 * Run-time check for stream chunks that come in as unknown values. `isStreamChunk` sorts by type
 * and leaves usage, finish reasons and finished blocks to checks of their own; an unknown type
 * gives false.
 */
import { isCount, isRecord } from "@quorvane-ai/kiv-util-values";
import { isContentBlock, isPluginBlockType, isString } from "./message-form.ts";
import type { StreamChunk, TokenUsage } from "./stream-chunk.ts";

/**
 * The same types as the keys of `BLOCK_FORMS`: one that is missing here fails at its block-start
 * though its block-end would pass.
 */
const BLOCK_TYPES = new Set(["text", "reasoning", "tool-call", "image", "file", "tool-addition", "tool-removal"]);
const OPTIONAL_USAGE = ["totalTokens", "cacheReadTokens", "cacheWriteTokens", "reasoningTokens"];

/** Whether a value that was read from somewhere is a stream chunk. */
export function isStreamChunk(value: unknown): value is StreamChunk {
  if (!isRecord(value)) return false;
  // Usage and finish chunks carry no index, so they are handled before the index check.
  if (value.type === "usage") return isTokenUsage(value.usage);
  if (value.type === "finish") return isFinishReason(value.reason);
  if (!isCount(value.index)) return false;
  switch (value.type) {
    case "text-delta":
    case "reasoning-delta":
      return isString(value.text);
    case "tool-call-delta":
      return isString(value.id) && isString(value.argumentsDelta) && (value.name === undefined || isString(value.name));
    case "block-start":
      return isString(value.blockType) && (BLOCK_TYPES.has(value.blockType) || isPluginBlockType(value.blockType));
    case "block-end":
      return isContentBlock(value.block);
    default:
      return false;
  }
}

export function isTokenUsage(value: unknown): value is TokenUsage {
  if (!isRecord(value) || !isCount(value.inputTokens) || !isCount(value.outputTokens)) return false;
  return OPTIONAL_USAGE.every((name) => value[name] === undefined || isCount(value[name]));
}

function isFinishReason(value: unknown): boolean {
  if (!isRecord(value)) return false;
  if (value.kind === "stop" || value.kind === "tool-calls" || value.kind === "max-tokens") return true;
  // An error or abort must bring its failure along; the other three kinds are accepted above
  // without one.
  if (value.kind !== "error" && value.kind !== "aborted") return false;
  return isRecord(value.failure) && isString(value.failure.message) && isString(value.failure.code);
}
