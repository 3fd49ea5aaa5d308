/*
 * Decides whether the messages in a row may stand in a v4 log. rowFault finds where the type keeps
 * its messages and returns a description of what is wrong, or undefined; assertV4RowAdmission
 * turns a description into an error. Types that carry no messages checked here pass.
 */
import { isProducerSource, KNOWN_SESSION_EVENT_TYPES, messageFault } from "@quorvane-ai/kiv-session";
import { SessionFormatError, type StoredEvent } from "@quorvane-ai/kiv-session-format";
import { isJsonObject } from "@quorvane-ai/kiv-util-values";

/**
 * These types keep their message under data.message, while the data of user/message is the message
 * itself.
 */
const ROLES = {
  "system/message": "system",
  "developer/message": "developer",
  "assistant/message": "assistant",
  "tool/result": "tool",
} as const;

/** Checks the messages in a row. A reader to whom developer messages are new skips those it may skip. */
export function assertV4RowAdmission(
  row: Pick<StoredEvent, "type" | "ignorable"> & { readonly data: unknown },
  knownEventTypes: ReadonlySet<string> = KNOWN_SESSION_EVENT_TYPES,
): void {
  const { type } = row;
  // All three conditions must hold. A reader that knows the type checks the row even if it is
  // marked ignorable.
  if (type === "developer/message" && row.ignorable === true && !knownEventTypes.has(type)) return;
  const fault = rowFault(type, row.data);
  if (fault !== undefined) throw new SessionFormatError(`format v4 ${fault}`);
}

function rowFault(type: string, data: unknown): string | undefined {
  switch (type) {
    case "user/message":
      return messageFault("user", data);
    case "system/message":
    case "developer/message":
    case "assistant/message":
    case "tool/result":
      return messageFault(ROLES[type], isJsonObject(data) ? data.message : undefined);
    case "agent/inbox/spliced":
      return sourcesFault(type, isJsonObject(data) ? data.inserted : undefined);
    case "session/title-llm-request":
      return sourcesFault(type, isJsonObject(data) ? data.messages : undefined);
    default:
      return undefined;
  }
}

function sourcesFault(type: string, messages: unknown): string | undefined {
  // An empty list passes, since every holds for no elements; a missing list or one that isn't an
  // array is a fault.
  const areAllKnown =
    Array.isArray(messages) && messages.every((message) => isJsonObject(message) && isProducerSource(message.source));
  return areAllKnown ? undefined : `${type} requires messages with a producer-owned source`;
}
