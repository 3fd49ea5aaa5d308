import type { SessionSeq } from "@quorvane-ai/kiv-brand";
import type { ModelMessage } from "@quorvane-ai/kiv-llm";
import type { SessionEvent } from "./event.ts";

/** What later events made of the messages of earlier ones. */
export type ProjectedMessages = ReadonlyMap<SessionSeq, ModelMessage>;

/** What an event adds to a model request, if anything. */
export function deriveEventMessage(event: SessionEvent, projected?: ProjectedMessages): ModelMessage | null {
  const substitute = projected?.get(event.seq);
  if (substitute !== undefined) return substitute;
  switch (event.type) {
    case "user/message":
      return event.data;
    case "tool/result":
      return event.data.message;
    // An empty one keeps its place on the surface and says nothing to the model.
    case "system/message":
    case "developer/message":
    case "assistant/message":
      return event.data.message.content.length === 0 ? null : event.data.message;
    default:
      return null;
  }
}
