import { randomUUID } from "node:crypto";

export interface SampleMail {
  from?: string;
  to?: string;
  subject?: string;
  text?: string;
  /** Makes it an HTML mail without a plain part. */
  html?: string;
  /** A random one when absent; null leaves the header out. */
  messageId?: string | null;
  inReplyTo?: string;
  /** `inReplyTo` alone when absent. */
  references?: string[];
  date?: Date | string;
  headers?: Record<string, string>;
}

/** The source of a one-part mail in UTF-8, by default from the customer Ann. */
export function sampleMail(mail: SampleMail = {}): string {
  const headers = {
    From: mail.from ?? "Ann <ann@customer.example>",
    To: mail.to ?? "care@brand.example",
    Subject: mail.subject ?? "Where is my order?",
    Date: new Date(mail.date ?? Date.now()).toUTCString(),
    "Message-ID": mail.messageId === undefined ? `<${randomUUID()}@customer.example>` : mail.messageId,
    "In-Reply-To": mail.inReplyTo,
    References: mail.references?.join(" ") ?? mail.inReplyTo,
    "MIME-Version": "1.0",
    "Content-Type": `text/${mail.html === undefined ? "plain" : "html"}; charset=utf-8`,
    "Content-Transfer-Encoding": "8bit",
    ...mail.headers,
  };
  const lines = Object.entries(headers).flatMap(([name, value]) => (value ? [`${name}: ${value}`] : []));
  const body = mail.html ?? mail.text ?? "My order has not arrived yet. Could you look into it?";
  return [...lines, "", ...body.split(/\r?\n/), ""].join("\r\n");
}
