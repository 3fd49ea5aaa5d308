/*
 * Turns a mailer request into the two things that an SMTP session needs: the envelope addresses
 * and the finished message bytes. `SmtpMailer.send` calls it before it opens a connection, so a
 * request that fails here never reaches the server.
 */
import { ChannelError } from "../../delivery/channel-error.ts";
import { failureText } from "../failure-text.ts";
import type { MailerRequest } from "../mailer.ts";

export interface ComposedMail {
  /** Blind copies stand here alone, not in the message. */
  envelope: { from: string; to: string[] };
  message: Buffer;
}

/** The MIME message of a request. It fails with "invalid_input", since a second attempt would fail alike. */
export async function composeMail(request: MailerRequest): Promise<ComposedMail> {
  // Loaded outside the `try`, so a failed import isn't reported as a fault of the mail.
  const { default: MailComposer } = await import("nodemailer/lib/mail-composer");
  const { from, to, cc, bcc, subject, text, html, references } = request;
  try {
    const mail = new MailComposer({
      from,
      to,
      cc,
      bcc,
      subject,
      text,
      html,
      references,
      messageId: request.message_id,
      inReplyTo: request.in_reply_to,
      headers: request.extra_headers,
      date: request.date === undefined ? undefined : new Date(request.date),
      attachments: request.attachments?.map(({ filename, content_type, content }) => ({
        filename,
        contentType: content_type,
        content: Buffer.from(content),
      })),
      newline: "\r\n",
      disableFileAccess: true,
      disableUrlAccess: true,
    }).compile();
    const envelope = mail.getEnvelope();
    if (!envelope.from || envelope.to.length === 0) throw new Error("没有发件人或收件人");
    // The `await` matters: without it, a failed build would reject after the `try` has been left
    // and miss the `catch`.
    return { envelope: { from: envelope.from, to: envelope.to }, message: await mail.build() };
  } catch (error) {
    throw new ChannelError("invalid_input", `这封信组不成邮件：${failureText(error)}`);
  }
}
