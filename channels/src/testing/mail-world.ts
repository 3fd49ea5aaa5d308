import { startDovecot } from "./dovecot.ts";
import { TestMailbox } from "./test-mailbox.ts";
import { TestSmtp } from "./test-smtp.ts";
import { createTestTls, type TlsMode } from "./test-tls.ts";

export interface MailWorld extends AsyncDisposable {
  smtp: TestSmtp;
  /** Of a world with TLS. Nobody trusts it until a test says so. */
  certificate: string | undefined;
  /** A new, empty mailbox with the folders INBOX, Sent, Drafts, Junk, Trash and Archive. */
  createMailbox(address?: string): Promise<TestMailbox>;
  stop(): Promise<void>;
}

/**
 * A mail provider on loopback: a real IMAP server and a real SMTP server. Stopping it takes a second, so the tests of a file
 * do well to share one, with a mailbox each. What SMTP takes is kept in `smtp.received` and delivered to nobody.
 */
export async function startMailWorld(options: { tls?: TlsMode } = {}): Promise<MailWorld> {
  const tls = options.tls && (await createTestTls(options.tls));
  const dovecot = await startDovecot(tls);
  const mailboxes = new Map<string, TestMailbox>();
  const smtp = new TestSmtp({
    tls,
    passwordOf: (user) => mailboxes.get(user)?.smtpPassword,
    async onAccepted({ user, raw }) {
      const sender = mailboxes.get(user);
      if (sender?.filesSent) await sender.deliver(raw, { folder: "Sent", flags: ["\\Seen"] });
    },
  });
  const smtpPort = await smtp.listen();
  const stop = async (): Promise<void> => {
    await smtp.stop();
    await dovecot.stop();
  };

  return {
    smtp,
    certificate: tls?.cert,
    async createMailbox(address = `care${mailboxes.size + 1}@brand.example`) {
      if (mailboxes.has(address)) throw new Error(`The mailbox ${address} exists already`);
      const mailbox = new TestMailbox(address, dovecot, smtpPort, tls);
      mailboxes.set(address, mailbox);
      await mailbox.asClient((client) => client.mailboxOpen("INBOX"));
      return mailbox;
    },
    stop,
    [Symbol.asyncDispose]: stop,
  };
}
