/*
 * Marks chosen images of earlier messages as offloaded, without changing the messages themselves.
 * An `image/offload` event names its targets by seq and image index; the projection looks up each
 * message, has a flagged copy made, and returns the copies as replacements. A bad target throws,
 * so nothing of the event is applied.
 */
import type { ContentBlock, ModelMessage } from "@quorvane-ai/kiv-llm";
import { deepFreeze } from "@quorvane-ai/kiv-util-values";
import type { SessionEvent } from "./event.ts";
import type { MessageProjection } from "./message-projection.ts";

/** Flags images of a message as no longer sent. `indexes` ascend and count the images of the message from 0. */
export function offloadMessageImages<Message extends ModelMessage>(
  message: Message,
  indexes: readonly number[],
): Message {
  let images = 0;
  let flagged = 0;
  const content = message.content.map((block): ContentBlock => {
    if (block.type !== "image") return block;
    const index = images;
    images += 1;
    // One pass suffices because `indexes` ascend: with [0, 2], image 0 matches, image 1 doesn't,
    // image 2 does. Out of order or repeated, as in [1, 1], an index is never reached and ends in
    // the error below.
    if (index !== indexes[flagged]) return block;
    flagged += 1;
    if (block.offloaded === true) throw new Error(`image/offload: image index ${index} is already offloaded`);
    return { ...block, offloaded: true };
  });
  if (flagged < indexes.length) throw new Error(`image/offload: image index ${indexes[flagged]} does not exist`);
  return deepFreeze({ ...message, content: flagged === 0 ? message.content : content });
}

export const imageOffloadProjection: MessageProjection = {
  type: "image/offload",
  project(event: SessionEvent, messageOf) {
    if (event.type !== "image/offload") return [];
    const offloaded = new Map<(typeof event.data.targets)[number]["seq"], ModelMessage>();
    for (const { seq, imageIndexes } of event.data.targets) {
      // A seq named twice continues from its first result, so both sets of flags survive.
      const message = offloaded.get(seq) ?? messageOf(seq);
      if (message?.role !== "user" && message?.role !== "tool") {
        throw new Error(`image/offload: seq ${seq} holds no message of a user or a tool`);
      }
      offloaded.set(seq, offloadMessageImages(message, imageIndexes));
    }
    return [...offloaded];
  },
};

/** The projections that the current log format is read with. */
export const currentSessionMessageProjections: readonly MessageProjection[] = [imageOffloadProjection];
