/*
 * Turns a parsed mail into the two shapes that later steps need. A classifier gets hints taken
 * straight from the mail, and its answer, if there is one, comes back in through the placement.
 * The draft is then built from the mail and that placement, with secrets scrubbed from its text.
 */
import { scrubSecrets, type JsonObject } from "@plenvaro/contracts";
import type { InboundDraft, InboundPart } from "../../delivery/inbound/inbound-event.ts";
import { addressesOf } from "../../messages/index.ts";
import { pickBodyText } from "../parsing/body-text.ts";
import { headerOf } from "../parsing/mime.ts";
import type { Mail } from "../parsing/parse-mail.ts";

export interface SubChannelHints {
  from_email: string;
  from_name?: string | undefined;
  reply_to_email?: string | undefined;
  subject: string;
  body_text?: string | undefined;
  body_html?: string | undefined;
  authentication_results?: string | undefined;
  /**
   * The last entry of the mail's references, so undefined when that list is empty.
   */
  in_reply_to_message_id?: string | undefined;
}

export interface SubChannel {
  /** Such as "amazon". */
  channel: string;
  meta: JsonObject;
  needs_human_review?: boolean;
}

/** Nothing for an ordinary mail. */
export type SubChannelClassifier = (
  hints: SubChannelHints,
  at: string,
) => SubChannel | undefined | Promise<SubChannel | undefined>;

/**
 * The bodies are passed on unscrubbed, unlike the draft's text. Of several reply-to addresses only
 * the first is kept.
 */
export function subChannelHintsOf({ mime, from, subject, references }: Mail): SubChannelHints {
  return {
    from_email: from.email,
    from_name: from.name,
    reply_to_email: addressesOf(mime.replyTo)[0]?.email,
    subject,
    body_text: mime.text,
    body_html: mime.html || undefined,
    // The topmost is our own provider's; those below came with the mail and can say anything.
    authentication_results: headerOf(mime, "authentication-results"),
    in_reply_to_message_id: references.at(-1),
  };
}

interface Placement {
  workspace_id: string;
  thread_id: string;
  raw_ref: string;
  received_at: string;
  sub: SubChannel | undefined;
}

export function inboundOfMail(
  mail: Mail,
  { workspace_id, thread_id, raw_ref, received_at, sub }: Placement,
): InboundDraft {
  // Some people write their whole question into the subject.
  const { text, rules } = scrubSecrets(pickBodyText(mail.mime) || mail.subject);
  // Only type and name are taken, not the content: "image/png" becomes an "image" part,
  // "application/pdf" a "file". An empty filename leaves the key out.
  const files = mail.mime.attachments.map(({ contentType: mime, filename }): InboundPart => ({
    type: mime.startsWith("image/") ? "image" : "file",
    mime,
    ...(filename && { name: filename }),
  }));
  // The same Message-ID gives the same dedupe_key, whatever the thread or time of receipt. The
  // channel stays "email" even when a sub-channel was found.
  return {
    schema_version: 1,
    workspace_id,
    channel: "email",
    kind: "message",
    received_at,
    occurred_at: mail.date,
    dedupe_key: `email:${mail.message_id}`,
    actor: { external_id: mail.from.email, ...(mail.from.name && { display: mail.from.name }) },
    thread: { external_id: thread_id },
    parts: text ? [{ type: "text", text }, ...files] : files,
    raw_ref,
    secrets_scrubbed: rules.length > 0,
    ...(sub && { sub_channel: sub.channel, channel_meta: sub.meta }),
  };
}
