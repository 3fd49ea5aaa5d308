import { bounceOf, systemMailOf, triageInputOf } from "../../messages/index.ts";
import { isOwnMessage, type MessageRecord } from "../../messages/message.ts";

export type MailOrigin = "own" | "bounce" | "auto_reply" | "person";

/** Only the mail of a "person" may start a run, or counts as the answer to a mail of ours. */
export function mailOriginOf(record: MessageRecord, ownAddresses: readonly string[]): MailOrigin {
  if (isOwnMessage(record) || ownAddresses.some((address) => address.toLowerCase() === record.from.email)) return "own";
  const input = triageInputOf(record);
  if (bounceOf(input)) return "bounce";
  // A no-reply sender alone makes no auto-reply: a shop's contact form writes from one.
  return systemMailOf(input)?.signals.some((signal) => signal !== "system-sender") ? "auto_reply" : "person";
}
