/*
 * Turns a parsed mail into the record that the store keeps, and derives the ID under which it is
 * known. The parsed MIME is split into bodies and attachments, the subject and text are scanned
 * for prompt injection, and the server's flags become booleans. Attachment contents and the raw
 * source go to the raw store, and the record holds only their references. Without a raw store
 * those references stay undefined.
 */
import { createHash } from "node:crypto";
import { detectPromptInjectionIn } from "@plenvaro/contracts/text";
import { addressesOf, mailMediaOf, MESSAGE_MEDIA_VERSION, triageHeaders } from "../../messages/index.ts";
import type { MessageRecord } from "../../messages/message.ts";
import { SEEN, type RawEmail } from "../mail-source.ts";
import type { Mail } from "./parse-mail.ts";
import { storeRawCopy, type RawCopyOptions } from "./raw-copy.ts";

/**
 * What the caller settles beforehand, the ID included: `recordOfMail` takes it as given and
 * doesn't derive it.
 */
type Placement = Pick<
  MessageRecord,
  "id" | "workspace_id" | "account" | "folder" | "folder_kind" | "uid" | "thread_id" | "received_at"
>;

/** A mail is the same mail in whatever folder, and under whatever UID, its mailbox shows it. */
export function mailRecordId(workspace_id: string, account: string, message_id: string): string {
  return `msg_${createHash("sha256").update(`${workspace_id}|${account}|${message_id}`).digest("hex").slice(0, 24)}`;
}

/** The record of a mail that is new to the store. Its source and its attachments go into the raw store. */
export function recordOfMail(
  mail: Mail,
  raw: RawEmail,
  placement: Placement,
  { rawStore, raw_secret_policy }: Partial<RawCopyOptions>,
): MessageRecord {
  // `mime` is split off so that the spread of `envelope` below doesn't put the whole parsed mail
  // into the record.
  const { mime, ...envelope } = mail;
  const { attachments, ...bodies } = mailMediaOf(mime);
  const { signals } = detectPromptInjectionIn(mail.subject, bodies.text);
  // A mail that came without flags gives an empty set, so it counts as unread, unstarred and
  // unanswered.
  const flags = new Set(raw.flags);
  const origin = { sender: mail.from.email, at: placement.received_at };
  const attachment = { channel: "email", kind: "attachment", subject_ref: origin.sender, stored_at: origin.at };
  return {
    ...placement,
    ...envelope,
    ...bodies,
    source: "email",
    bcc: addressesOf(mime.bcc),
    headers: triageHeaders(mime),
    attachments: attachments.map(({ content, ...file }) => ({
      ...file,
      ref: rawStore?.put({ ...attachment, payload: content }),
    })),
    raw_ref: rawStore && storeRawCopy({ rawStore, raw_secret_policy }, raw, origin),
    flags: {
      read: flags.has(SEEN),
      starred: flags.has("\\Flagged"),
      answered: flags.has("\\Answered"),
      draft: flags.has("\\Draft"),
    },
    labels: [],
    route: "inbox",
    media_v: MESSAGE_MEDIA_VERSION,
    ...(signals.length > 0 && { injection_suspected: { signals } }),
  };
}
