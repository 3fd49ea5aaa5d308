import { ChannelError } from "../../delivery/channel-error.ts";
import { failureText } from "../failure-text.ts";
import type { MailHealth } from "../mail-source.ts";
import type { Mailer, MailerAnswer, MailerRequest } from "../mailer.ts";
import { readPassword, type CredentialSource } from "../password.ts";
import { composeMail } from "./compose-mail.ts";
import { SmtpError } from "./send-failure.ts";
import { defaultTransport, type SmtpConfig, type SmtpTransport } from "./smtp-transport.ts";

export interface SmtpMailerOptions {
  config: SmtpConfig;
  env?: NodeJS.ProcessEnv;
  credentials?: CredentialSource;
}

/** Sends for an ordinary mail account. The password is read for every send, so a new one holds at once. */
export class SmtpMailer implements Mailer {
  private readonly options: SmtpMailerOptions;
  private readonly inUse = new Set<SmtpTransport>();

  constructor(options: SmtpMailerOptions) {
    this.options = options;
  }

  async send(request: MailerRequest): Promise<MailerAnswer> {
    const { envelope, message } = await composeMail(request);
    const { rejected } = await this.withTransport((transport) => transport.send(envelope, message));
    return {
      message_id: request.message_id,
      ...(request.capture_raw && { raw: message }),
      ...(rejected.length > 0 && { rejected }),
    };
  }

  async health(): Promise<MailHealth> {
    try {
      await this.withTransport((transport) => transport.verify());
      return { ok: true };
    } catch (error) {
      return { ok: false, detail: `smtp: ${failureText(error)}` };
    }
  }

  /** Cuts off the sends that are under way; each fails as the step that it had reached. */
  close(): void {
    for (const transport of this.inUse) transport.close();
  }

  private async withTransport<T>(use: (transport: SmtpTransport) => Promise<T>): Promise<T> {
    const { config, env = process.env, credentials } = this.options;
    const password = await readPassword(config, env, credentials, "smtp").catch((error: unknown) => {
      // Nothing has left yet, which a bare error would not tell the outbox.
      const missing = error instanceof ChannelError && error.code === "unauthenticated";
      throw missing ? error : new SmtpError(failureText(error), "prepare");
    });
    const transport = defaultTransport(config, password);
    this.inUse.add(transport);
    try {
      return await use(transport);
    } finally {
      this.inUse.delete(transport);
    }
  }
}
