import type { ContentBlock, ModelMessage, SystemMessage } from "@quorvane-ai/kiv-llm";
import type { RequestHeader } from "@quorvane-ai/kiv-session";

/** Right for English and code, and far too many for Chinese: only a provider's own count can correct that. */
export const CHARS_PER_TOKEN = 4;
export const BLOCK_OVERHEAD = 4;
export const ROLE_OVERHEAD = 4;

/** What an image costs on a route that names no price: by its area, up to the size that providers scale down to. */
const PIXELS_PER_TOKEN = 750;
const MOST_IMAGE_TOKENS = 1600;

export function estimateText(text: string): number {
  return Math.ceil(text.length / CHARS_PER_TOKEN);
}

export function estimateContent(blocks: readonly ContentBlock[]): number {
  let tokens = 0;
  for (const block of blocks) tokens += estimateBlock(block);
  return tokens;
}

export function estimateMessage(message: ModelMessage): number {
  return ROLE_OVERHEAD + estimateContent(message.content);
}

/** An empty one only holds a place, and isn't sent. */
export function estimateSystemMessage(message: SystemMessage): number {
  return message.content.length === 0 ? 0 : estimateMessage(message);
}

/** A block that is no text. An image costs the same here whether it is offloaded or not. */
export function estimateStructuralBlock(block: ContentBlock): number {
  if (block.type !== "image") return BLOCK_OVERHEAD + estimateText(JSON.stringify(block));
  const { width, height } = block.attachment;
  return BLOCK_OVERHEAD + Math.min(Math.ceil((width * height) / PIXELS_PER_TOKEN), MOST_IMAGE_TOKENS);
}

export function estimateToolsTokens({ tools = [] }: RequestHeader): number {
  return tools.reduce((sum, tool) => sum + BLOCK_OVERHEAD + estimateText(JSON.stringify(tool)), 0);
}

function estimateBlock(block: ContentBlock): number {
  if (block.type === "text" || block.type === "reasoning") return BLOCK_OVERHEAD + estimateText(block.text);
  if (block.type === "tool-call") return BLOCK_OVERHEAD + estimateText(block.name) + estimateText(block.arguments);
  return estimateStructuralBlock(block);
}
