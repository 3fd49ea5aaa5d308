import { createHash } from "node:crypto";
import type { ParsedMail } from "mailparser";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { addressesOf } from "../../messages/index.ts";
import type { MessageAddress } from "../../messages/message.ts";
import { bytesOfMail, type RawEmail } from "../mail-source.ts";
import { CONTENT_ID_PREFIX, normalizeMessageId } from "../threads/reply-headers.ts";
import { headerOf, parseMime } from "./mime.ts";

/** Of a longer chain, the first and the latest are kept, as mail clients do. */
const MOST_REFERENCES = 50;

export interface Mail {
  mime: ParsedMail;
  /** The Message-ID. A mail without one is known by a hash of its bytes. */
  message_id: string;
  /** Its ancestors, oldest first; the last is the mail that it answers. */
  references: string[];
  from: MessageAddress;
  to: MessageAddress[];
  cc: MessageAddress[];
  subject: string;
  date: string;
}

export async function parseMail(raw: RawEmail, now: string): Promise<Mail> {
  const bytes = bytesOfMail(raw);
  const mime = await parseMime(bytes);
  const message_id =
    normalizeMessageId(mime.messageId) ?? CONTENT_ID_PREFIX + createHash("sha256").update(bytes).digest("hex");
  return {
    mime,
    message_id,
    references: referencesOf(mime).filter((id) => id !== message_id),
    from: addressesOf(mime.from)[0] ?? { email: "" },
    to: addressesOf(mime.to),
    cc: addressesOf(mime.cc),
    subject: mime.subject?.trim() ?? "",
    date: dateOf(mime, raw.internal_date ?? now),
  };
}

function referencesOf(mime: ParsedMail): string[] {
  const idsIn = (header: string): string[] => {
    const text = headerOf(mime, header) ?? "";
    return (text.match(/<[^<>]*>/g) ?? [text]).flatMap((id) => normalizeMessageId(id) ?? []);
  };
  const answered = idsIn("in-reply-to").slice(0, 1);
  const chain = [...new Set(idsIn("references").filter((id) => id !== answered[0])), ...answered];
  return chain.toSpliced(1, Math.max(0, chain.length - MOST_REFERENCES));
}

/** The sender's date, unless it can't be read or lies in the future, where it would stay on top of the inbox. */
function dateOf(mime: ParsedMail, received: string): string {
  const claimed_ms = Date.parse(headerOf(mime, "date") ?? "");
  return claimed_ms > 0 && claimed_ms <= Date.parse(received) + DAY_MS ? new Date(claimed_ms).toISOString() : received;
}
