/*
 * Tries out a mail account's settings by opening real sessions with its servers. Reading is
 * checked first and sending only after it passes, so a result names one failure at most. A failure
 * text from either side goes through `failed`, which turns it into a reason code and a readable
 * detail.
 */
import type { ImapConfig } from "../imap/imap-client.ts";
import { ImapMailSource } from "../imap/imap-mail-source.ts";
import type { PasswordPurpose } from "../password.ts";
import { SmtpMailer } from "../smtp/smtp-mailer.ts";
import type { SmtpConfig } from "../smtp/smtp-transport.ts";
import { classifyMailFailure, type MailFailureReason } from "./login-failures.ts";

export interface MailProbeResult {
  ok: boolean;
  reason: "ok" | MailFailureReason;
  detail: string;
}

export interface MailProbe {
  /** The passwords are used for settings that carry a `connection_id`, and are kept nowhere. */
  check(
    account: { imap: ImapConfig; smtp: SmtpConfig },
    imapPassword: string,
    smtpPassword: string,
  ): Promise<MailProbeResult>;
}

/** The login check before a mail account is saved. It sends nothing. */
export function createMailProbe(): MailProbe {
  return {
    async check({ imap, smtp }, imapPassword, smtpPassword) {
      const reading = await new ImapMailSource({
        config: imap,
        credentials: { password: () => imapPassword },
      }).health();
      if (!reading.ok) return failed(reading.detail ?? "IMAP 登录失败", "imap", imap.host);

      // `SmtpMailer.health` catches its own errors and answers with `ok: false`, so a refused
      // login arrives here as a value.
      const sending = await new SmtpMailer({ config: smtp, credentials: { password: () => smtpPassword } }).health();
      if (!sending.ok) return failed(sending.detail ?? "SMTP 握手失败", "smtp", smtp.host);
      // The SMTP login is skipped when the settings have no user or the server offers no
      // authentication; then this vouches for the connection alone.
      return { ok: true, reason: "ok", detail: "收信登录与发信握手都通过" };
    },
  };
}

function failed(failure: string, protocol: PasswordPurpose, host: string): MailProbeResult {
  const { reason, message, detail } = classifyMailFailure(failure, protocol, host);
  return { ok: false, reason, detail: `${message}（${detail}）` };
}
