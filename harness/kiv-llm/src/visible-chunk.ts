/*
 * Judges each chunk by itself, without memory of earlier ones. Tool calls never count, neither at
 * their start nor as deltas nor when complete.
 */
import type { ContentBlock } from "./content-block.ts";
import type { StreamChunk } from "./stream-chunk.ts";

/** Whether the chunk shows something to a reader. */
export function isVisibleChunk(chunk: StreamChunk): boolean {
  switch (chunk.type) {
    case "text-delta":
    case "reasoning-delta":
      return hasInk(chunk.text);
    case "block-start":
      // Text and reasoning have to wait for ink; other kinds of block count from their start.
      return chunk.blockType !== "text" && chunk.blockType !== "reasoning" && chunk.blockType !== "tool-call";
    case "block-end":
      return isVisibleBlock(chunk.block);
    default:
      return false;
  }
}

function isVisibleBlock(block: ContentBlock): boolean {
  if (block.type === "text" || block.type === "reasoning") return hasInk(block.text);
  return block.type !== "tool-call";
}

function hasInk(text: string): boolean {
  return /\S/.test(text);
}
