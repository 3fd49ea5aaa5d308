/*
 * Makes a full event of a draft: it asks the resolvers, adds a random id, cuts the text and asks
 * for a role last, so that `route` sees the resolved sender and thread.
 */
import { randomUUID } from "node:crypto";
import { cutText } from "@plenvaro/contracts/cut-text";
import type { InboundDraft, InboundEvent, InboundPart } from "./inbound-event.ts";
import type { PipelineOptions } from "./pipeline-options.ts";

/** Gives an adapter's draft its id, its known sender and conversation, and its role. */
export async function completeEvent(
  draft: InboundDraft,
  options: Pick<PipelineOptions, "resolveActor" | "resolveThread" | "route" | "max_text_chars">,
): Promise<InboundEvent> {
  const actor = await options.resolveActor?.(draft);
  const thread = await options.resolveThread?.(draft);
  const event = {
    ...draft,
    id: `in_${randomUUID()}`,
    actor: { ...draft.actor, ...(actor && { resolved: actor }) },
    thread: { ...draft.thread, ...(thread && { resolved: thread }) },
    parts: cutParts(draft.parts, options.max_text_chars ?? Infinity),
  };
  const role_id = await options.route?.(event);
  return { ...event, routing: role_id === undefined ? {} : { role_id } };
}

function cutParts(parts: readonly InboundPart[], most: number): InboundPart[] {
  // Shared by all text parts. With a limit of 5, parts of 3 and 4 characters take it from 5 to 2
  // to 0. Other parts pass and use none.
  let room = most;
  return parts.flatMap((part): InboundPart[] => {
    if (part.type !== "text") return [part];
    const text = cutText(part.text, room);
    room = Math.max(0, room - part.text.length);
    // A text part that is cut to nothing is dropped.
    return text ? [{ type: "text", text }] : [];
  });
}
