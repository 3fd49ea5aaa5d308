/*
 * Builds messages that carry a fresh random id and are deeply frozen before the caller gets them.
 */
import { MessageId } from "@quorvane-ai/kiv-brand";
import { randomUUID } from "@quorvane-ai/kiv-util-crypto";
import { deepFreeze } from "@quorvane-ai/kiv-util-values";
import type { ModelMessage, UserMessage } from "./message.ts";

/**
 * The conditional distributes over the union, so each role keeps its own members; a plain `Omit`
 * would keep just those common to all.
 */
type WithoutId<Message> = Message extends ModelMessage ? Omit<Message, "id"> : never;

/** A frozen message with an id of its own. */
export function createMessage<Members extends WithoutId<ModelMessage>>(
  members: Members,
): Extract<ModelMessage, { role: Members["role"] }> {
  const message = { id: MessageId(randomUUID()), ...members } as unknown;
  return deepFreeze(message as Extract<ModelMessage, { role: Members["role"] }>);
}

export function createUserMessage({ content, source }: Pick<UserMessage, "content" | "source">): UserMessage {
  return createMessage({ role: "user", content, source });
}
