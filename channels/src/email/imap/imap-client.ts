import type { ImapFlow } from "imapflow";
import { ChannelError } from "../../delivery/channel-error.ts";
import { failureText } from "../failure-text.ts";
import { readPassword, type CredentialSource, type PasswordSettings } from "../password.ts";

const CONNECT_TIMEOUT_MS = 20_000;
const SILENCE_TIMEOUT_MS = 120_000;

export interface ImapConfig extends PasswordSettings {
  host: string;
  user: string;
  /** 993 when absent, or 143 without `secure`. */
  port?: number;
  /** TLS from the first byte, which is the default. Otherwise STARTTLS where the server offers it. */
  secure?: boolean;
  reject_unauthorized?: boolean;
  /** The folder that is read; "INBOX" when absent. */
  mailbox?: string;
  batch?: number;
  /** Where a sent mail is looked for. */
  sent_folders?: string[];
}

export type ImapClient = Pick<
  ImapFlow,
  | "connect"
  | "logout"
  | "close"
  | "mailbox"
  | "mailboxOpen"
  | "mailboxCreate"
  | "list"
  | "search"
  | "fetchAll"
  | "append"
  | "messageMove"
  | "messageFlagsAdd"
  | "messageFlagsRemove"
>;

export interface ImapOptions {
  config: ImapConfig;
  env?: NodeJS.ProcessEnv;
  credentials?: CredentialSource;
  createClient?: (config: ImapConfig, password: string) => ImapClient | Promise<ImapClient>;
}

/**
 * Does one piece of work on a connection of its own. A missing password is thrown as it is; any other failure as a
 * `ChannelError` that begins with `failure`.
 */
export async function withImap<T>(
  { config, env = process.env, credentials, createClient = createImapClient }: ImapOptions,
  failure: string,
  work: (client: ImapClient) => Promise<T>,
): Promise<T> {
  const password = await readPassword(config, env, credentials);
  if (!password) {
    throw new ChannelError("unauthenticated", "IMAP 收信要口令：既没有 password_env 也没有 connection_id", {
      user: config.user,
    });
  }
  const client = await createClient(config, password);
  try {
    await client.connect();
    const result = await work(client);
    // The work is done, whether or not the server says goodbye.
    await client.logout().catch(() => client.close());
    return result;
  } catch (error) {
    client.close();
    const cause = failureText(error, password);
    const refusedLogin =
      error instanceof Error && "authenticationFailed" in error && error.authenticationFailed === true;
    throw new ChannelError(refusedLogin ? "unauthenticated" : "provider_unavailable", `${failure}：${cause}`, {
      cause,
    });
  }
}

async function createImapClient(config: ImapConfig, password: string): Promise<ImapClient> {
  const { ImapFlow } = await import("imapflow");
  const { host, user, secure = true, port = secure ? 993 : 143, reject_unauthorized } = config;
  const client = new ImapFlow({
    host,
    port,
    secure,
    auth: { user, pass: password },
    ...(reject_unauthorized !== undefined && { tls: { rejectUnauthorized: reject_unauthorized } }),
    logger: false,
    disableAutoIdle: true,
    connectionTimeout: CONNECT_TIMEOUT_MS,
    greetingTimeout: CONNECT_TIMEOUT_MS,
    socketTimeout: SILENCE_TIMEOUT_MS,
  });
  // Unheard, the event would end the process. The command that waits on the lost connection fails too, and that is reported.
  client.on("error", () => {});
  return client;
}
