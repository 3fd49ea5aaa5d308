import { clamp } from "../spending/cost.ts";
import type { ChatMessage, ContentPart } from "../wire/chat-message.ts";

/** Providers answer 400 to more, and a run that has seen them would be stuck for good. */
export const DEFAULT_MAX_REQUEST_IMAGES = 50;
/** Images leave in batches, so that the cached prefix isn't broken anew at every step. */
export const DEFAULT_IMAGE_OFFLOAD_QUANTUM = 10;
export const OFFLOADED_IMAGE_TEXT = "[An earlier image was removed here to keep the request within its limit.]";

export interface ImageLimit {
  maxImages?: number;
  quantum?: number;
}

export function imagesToOffload(total: number, limit: ImageLimit = {}): number {
  const most = Math.max(1, Math.trunc(limit.maxImages ?? DEFAULT_MAX_REQUEST_IMAGES));
  if (total <= most) return 0;
  const quantum = clamp(Math.trunc(limit.quantum ?? DEFAULT_IMAGE_OFFLOAD_QUANTUM), 1, most);
  return Math.min(total, Math.ceil((total - most) / quantum) * quantum);
}

/** Replaces the oldest images by a note. Within the limit, the list itself comes back. */
export function limitRequestImages(messages: ChatMessage[], limit?: ImageLimit): ChatMessage[] {
  const total = messages.reduce((sum, message) => sum + imageCount(message), 0);
  let left = imagesToOffload(total, limit);
  if (left === 0) return messages;

  const offload = (part: ContentPart): ContentPart => {
    if (part.type !== "image" || left === 0) return part;
    left -= 1;
    return { type: "text", text: OFFLOADED_IMAGE_TEXT };
  };
  return messages.map((message) => {
    if (left === 0 || typeof message.content === "string" || imageCount(message) === 0) return message;
    return { ...message, content: message.content.map(offload) };
  });
}

function imageCount({ content }: ChatMessage): number {
  return typeof content === "string" ? 0 : content.filter(({ type }) => type === "image").length;
}
