/*
 * Gives the mail tests a shared mail server world, clients bound to a test mailbox, and a clock
 * moved by hand. Settings passed in override those of the mailbox.
 */
import { after } from "node:test";
import { ImapMailSource, SmtpMailer, type ImapConfig, type SmtpConfig } from "../../src/email/index.ts";
import { startMailWorld, type MailWorld, type TestMailbox } from "../../src/testing/index.ts";

/** One mail world for the tests of a file, started by the first that needs it. */
export function sharedWorld(): () => Promise<MailWorld> {
  let world: Promise<MailWorld> | undefined;
  after(async () => (await world)?.stop());
  // The promise is kept, not its result, so tests that ask at the same time share one start. If
  // none asks, the after hook has nothing to stop.
  return () => (world ??= startMailWorld());
}

export function sourceOf(box: TestMailbox, config: Partial<ImapConfig> = {}): ImapMailSource {
  return new ImapMailSource({
    config: { ...box.imap, password_env: "PASSWORD", ...config },
    env: { PASSWORD: box.password },
  });
}

export function mailerOf(box: TestMailbox, config: Partial<SmtpConfig> = {}): SmtpMailer {
  return new SmtpMailer({
    config: { ...box.smtp, password_env: "PASSWORD", ...config },
    env: { PASSWORD: box.password },
  });
}

export function testClock(start = Date.now()) {
  let now_ms = start;
  return { now: () => new Date(now_ms).toISOString(), advance: (ms: number) => void (now_ms += ms) };
}

/** "订单" in GBK. */
export const GBK_ORDER = "\xb6\xa9\xb5\xa5";
