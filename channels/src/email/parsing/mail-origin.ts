import { bounceOf, systemMailOf, triageHeaders, triageInputOf, type TriageInput } from "../../messages/index.ts";
import { isOwnMessage, type MessageRecord } from "../../messages/message.ts";
import type { RawEmail } from "../mail-source.ts";
import { parseMail } from "./parse-mail.ts";

export type MailOrigin = "own" | "bounce" | "auto_reply" | "person";

/** Only the mail of a "person" may start a run, or counts as the answer to a mail of ours. */
export function mailOriginOf(record: MessageRecord, ownAddresses: readonly string[]): MailOrigin {
  if (isOwnMessage(record) || ownAddresses.some((address) => address.toLowerCase() === record.from.email)) return "own";
  return strangerOriginOf(triageInputOf(record));
}

/** The same for a mail that isn't stored. */
export async function mailOriginOfRaw(
  raw: RawEmail,
  ownAddresses: readonly string[],
  now: string,
): Promise<MailOrigin> {
  const { from, subject, mime } = await parseMail(raw, now);
  if (ownAddresses.includes(from.email)) return "own";
  return strangerOriginOf({ from_email: from.email, subject, text: mime.text ?? "", headers: triageHeaders(mime) });
}

function strangerOriginOf(input: Pick<TriageInput, "from_email" | "subject" | "text" | "headers">): MailOrigin {
  if (bounceOf(input)) return "bounce";
  // A no-reply sender alone makes no auto-reply: a shop's contact form writes from one.
  return systemMailOf(input)?.signals.some((signal) => signal !== "system-sender") ? "auto_reply" : "person";
}
