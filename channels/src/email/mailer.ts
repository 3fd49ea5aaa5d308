import type { MailHealth } from "./mail-source.ts";

export interface OutgoingAttachment {
  filename: string;
  content_type: string;
  content: Uint8Array;
}

export interface MailerRequest {
  /** The From header. */
  from: string;
  /** One address each, bare or with a display name. */
  to: string[];
  cc?: string[];
  bcc?: string[];
  subject: string;
  text: string;
  html?: string;
  message_id: string;
  idempotency_key: string;
  attachments?: OutgoingAttachment[];
  in_reply_to?: string;
  references?: string;
  /** Further headers, such as List-Unsubscribe. */
  extra_headers?: Record<string, string>;
  /** Asks for the sent message back, as `raw`. */
  capture_raw?: boolean;
  date?: string;
}

export interface SenderMismatch {
  expected: string;
  actual: string;
}

export interface MailerAnswer {
  /** As the provider reports it; may be empty. */
  message_id: string;
  raw?: string | Uint8Array;
  /** The mailer's own proof of the send. */
  confirmed?: boolean;
  sender_mismatch?: SenderMismatch;
  /** Recipients that were refused while others were taken. The mail has left and must not be sent again. */
  rejected?: string[];
}

export interface Mailer {
  send(request: MailerRequest): Promise<MailerAnswer>;
  health(): Promise<MailHealth>;
}
