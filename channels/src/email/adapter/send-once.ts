import { createHash, randomUUID } from "node:crypto";
import type { Clock } from "@plenvaro/core";
import { outboxPayloadHash, type OutboxRow } from "../../delivery/outbox/outbox-row.ts";
import type { Outbox } from "../../delivery/outbox/outbox.ts";
import type { MailerAnswer, MailerRequest, SenderMismatch } from "../mailer.ts";
import { classifySendFailure } from "../smtp/send-failure.ts";
import type { ReplyHeaders } from "../threads/reply-headers.ts";

export interface MailContent extends Pick<
  MailerRequest,
  "to" | "cc" | "bcc" | "text" | "html" | "attachments" | "extra_headers" | "idempotency_key"
> {
  headers: ReplyHeaders;
}

export interface MailerInput extends MailContent {
  message_id: string;
  wantRaw?: boolean;
  sent_at?: string;
}

export interface MailerResult extends Pick<MailerAnswer, "raw" | "sender_mismatch" | "rejected"> {
  external_id: string;
  confirmed?: true;
}

export interface OutgoingMail extends MailContent {
  /** The conversation. A mail without one opens a thread that is named after its own Message-ID. */
  thread_ref?: string | undefined;
  approval_item_id?: string | undefined;
  /** A person asks for a send again that had ended for good. */
  retry_by_person?: boolean;
}

export interface SendOutcome {
  /** "attempted": the row tells what came of it. In every other case nothing was handed to the mailer. */
  kind: "attempted" | "in_flight" | "already" | "payload_drift";
  row: OutboxRow;
  /** Why the attempt failed, in the provider's words, which may quote addresses. */
  error?: unknown;
  sender_mismatch?: SenderMismatch;
}

export interface Sender {
  address: string;
  sendViaMailer(input: MailerInput): Promise<MailerResult>;
  appendSentToArchive(raw: string | Uint8Array, sent_at: string): Promise<boolean>;
}

/** One attempt, under the key's outbox row. The row has the Message-ID, so that every attempt sends the same one. */
export async function sendOnce(mail: OutgoingMail, sender: Sender, outbox: Outbox, clock: Clock): Promise<SendOutcome> {
  const sent_at = clock.now();
  const message_id = `<${randomUUID()}@${sender.address.slice(sender.address.lastIndexOf("@") + 1)}>`;
  const { idempotency_key, approval_item_id, retry_by_person, thread_ref = message_id } = mail;
  const { kind, record } = outbox.prepare({
    idempotency_key,
    thread_ref,
    message_id,
    payload_hash: payloadHashOf(mail),
    approval_item_id,
    retry_by_person,
    now: sent_at,
  });
  if (kind !== "new" && kind !== "retry") return { kind, row: record };

  let row = outbox.beginSend(record, sent_at);
  let sent: MailerResult;
  try {
    sent = await sender.sendViaMailer({ ...mail, message_id: row.message_id, wantRaw: true, sent_at });
  } catch (error) {
    return { kind: "attempted", row: outbox.recordFailure(row, classifySendFailure(error), clock.now()), error };
  }

  const { external_id, raw, confirmed, rejected, sender_mismatch } = sent;
  row = outbox.markAccepted(row, clock.now(), external_id);
  if (rejected)
    row = outbox.noteWarning(row, `有 ${rejected.length} 个收件人被对方服务器拒收，其余已发出`, clock.now());
  // Not a moment earlier: reconcile takes a copy for proof that the mail has left.
  const copied = raw !== undefined && (await sender.appendSentToArchive(raw, sent_at));
  if (confirmed || copied) row = outbox.markConfirmed(row, clock.now(), "send_result");
  return { kind: "attempted", row, ...(sender_mismatch && { sender_mismatch }) };
}

function payloadHashOf({ to, cc = [], bcc = [], headers, text, attachments }: MailContent): string {
  return outboxPayloadHash({
    to: [...to, ...cc, ...bcc],
    subject: headers.subject,
    text,
    in_reply_to: headers.in_reply_to,
    attachments: attachments?.map(({ filename, content }) => [
      filename,
      createHash("sha256").update(content).digest("hex"),
    ]),
  });
}
