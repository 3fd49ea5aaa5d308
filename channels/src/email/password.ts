import { ChannelError } from "../delivery/channel-error.ts";

export type PasswordPurpose = "imap" | "smtp";

export interface CredentialSource {
  password(connection_id: string, purpose: PasswordPurpose): string | undefined | Promise<string | undefined>;
}

/** Where an account's password is kept. The settings never hold it themselves. */
export interface PasswordSettings {
  connection_id?: string;
  /** The name of an environment variable; read only without a `connection_id`. */
  password_env?: string;
}

export async function readPassword(
  { connection_id, password_env }: PasswordSettings,
  env: NodeJS.ProcessEnv,
  credentials: CredentialSource | undefined,
  purpose: PasswordPurpose = "imap",
): Promise<string | undefined> {
  if (!connection_id) return (password_env && env[password_env]) || undefined;
  if (credentials) return credentials.password(connection_id, purpose);
  throw new ChannelError("unauthenticated", "这条邮箱连接的凭据在本机秘密库里，但适配器没装配 CredentialSource", {
    connection_id,
  });
}
