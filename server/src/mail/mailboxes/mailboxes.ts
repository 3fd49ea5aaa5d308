/*
 * Joins the IMAP mailboxes stored in the brand's file with those that a connector slot supplies,
 * and gives each its settings. The joined list is built anew on every call, so a change in the
 * file or the slot shows at once. Connecting tests the logins, then stores the password, then the
 * file entry, and then tells the listeners; removing clears settings and entry before the
 * password. Setting changes reach the same listeners through `createMailSettings`.
 */
import { randomUUID } from "node:crypto";
import { ApiError } from "@plenvaro/api";
import type { MailboxLogin } from "@plenvaro/api/routes/mail/mailboxes";
import { createMailProbe, type CredentialSource, type PasswordPurpose } from "@plenvaro/channels/email";
import { normalizeMailAddress } from "@plenvaro/contracts/mail";
import type { Brand } from "../../assembly/brand.ts";
import { SecretStoreError } from "../../secrets/secret-store-error.ts";
import type { ConnectorMailbox, MailSlots } from "../slots.ts";
import { createMailSettings, type MailboxSettings, type MailSettings } from "./mail-settings.ts";
import { MAIL_SETTINGS, openMailboxFile, type StoredMailbox } from "./mailbox-file.ts";

export type MailAccount = MailboxSettings &
  (({ transport: "imap" } & StoredMailbox) | ({ transport: "gmail_connector" } & ConnectorMailbox));

/** A brand's mailboxes, their passwords and how each one sends. */
export interface Mailboxes extends MailSettings, CredentialSource {
  /** In the order in which they were connected. */
  mailAccounts(): MailAccount[];
  /** Or `not_found`. */
  requireAccount(connection_id: string): MailAccount;
  /** Saves nothing unless both logins work. An address that is connected already keeps its id and its place in time. */
  connect(login: MailboxLogin): Promise<MailAccount>;
  remove(connection_id: string): void;
  onMailChange(listener: () => void): void;
  /** For mailboxes that are kept elsewhere: `connectorMailboxes` answers otherwise from now on. */
  connectorsChanged(): void;
}

export function createMailboxes(brand: Brand, slots: MailSlots): Mailboxes {
  const file = openMailboxFile(brand);
  const listeners: (() => void)[] = [];
  const announce = (): void => listeners.forEach((listener) => listener());
  const settings = createMailSettings(file, announce);

  // Stored mailboxes come first, connector ones after them. The settings are looked up by
  // connection id for both kinds.
  const mailAccounts = (): MailAccount[] =>
    [
      ...file.read().mailboxes.map((stored) => ({ ...stored, transport: "imap" as const })),
      ...(slots.connectorMailboxes?.(brand) ?? []).map((box) => ({ ...box, transport: "gmail_connector" as const })),
    ].map((account) => ({ ...account, ...settings.settingsOf(account.connection_id) }));

  const requireAccount = (id: string): MailAccount => {
    const account = mailAccounts().find(({ connection_id }) => connection_id === id);
    if (!account) throw new ApiError("not_found", "没有这只邮箱");
    return account;
  };

  return {
    ...settings,
    mailAccounts,
    requireAccount,
    onMailChange: (listener) => void listeners.push(listener),
    connectorsChanged: announce,
    password: (connection_id, purpose) => passwordOf(brand, connection_id, purpose),

    async connect(login) {
      if (!brand.secrets.available) throw new ApiError("key_missing", "本机的加密库还没有密钥，存不了邮箱口令");
      const address = normalizeMailAddress(login.address);
      const imap = { ...login.imap, user: login.imap.user ?? address };
      // The SMTP user falls back to the IMAP user, which itself falls back to the address. One
      // given IMAP user name therefore serves both servers.
      const smtp = { ...login.smtp, user: login.smtp.user ?? imap.user };
      const { password, smtp_password = "" } = login;
      // Throws before anything is stored, so a failed login leaves an existing connection as it
      // was.
      await requireLogins({ imap, smtp }, password, smtp_password || password);

      // Read only after the awaited probe. A state read earlier could be stale by now, and writing
      // it back would undo changes made in the meantime.
      const state = file.read();
      const known = state.mailboxes.find((mailbox) => mailbox.address === address);
      // A known address keeps both values, so its settings and its secret, filed under the id,
      // still belong to it.
      const { connection_id = `mail_${randomUUID()}`, connected_at = brand.clock.now() } = known ?? {};
      const stored = { connection_id, address, connected_at, imap, smtp };
      // The secret goes in before the file names the mailbox. If storing it throws, no new mailbox
      // is listed without a password.
      brand.secrets.put(connection_id, { password, smtp_password });
      // A known mailbox is replaced in place, which keeps the list in order of connection.
      const mailboxes = known
        ? state.mailboxes.map((one) => (one === known ? stored : one))
        : [...state.mailboxes, stored];
      file.write({ ...state, mailboxes });
      announce();
      return requireAccount(connection_id);
    },

    remove(id) {
      // An unknown id already fails in `requireAccount` with not_found; a connector's mailbox is a
      // conflict, since its entry isn't in this file.
      if (requireAccount(id).transport !== "imap") throw new ApiError("conflict", "这只邮箱要在连接页里断开");
      // Cloned because the deletes below would otherwise change the object that the file handed
      // out.
      const state = structuredClone(file.read());
      for (const setting of MAIL_SETTINGS) delete state[setting]?.[id];
      file.write({ ...state, mailboxes: state.mailboxes.filter(({ connection_id }) => connection_id !== id) });
      brand.secrets.remove(id);
      announce();
    },
  };
}

async function requireLogins(
  { imap, smtp }: Pick<StoredMailbox, "imap" | "smtp">,
  imapPassword: string,
  smtpPassword: string,
): Promise<void> {
  // A placeholder id for the check alone. The real one is chosen after the logins have worked.
  const connection_id = "probe";
  const account = { imap: { ...imap, connection_id }, smtp: { ...smtp, connection_id } };
  const { ok, reason, detail } = await createMailProbe().check(account, imapPassword, smtpPassword);
  if (!ok) throw new ApiError("invalid_input", detail, { details: { reason } });
}

function passwordOf({ secrets }: Brand, connection_id: string, purpose: PasswordPurpose): string {
  const fields = secrets.get(connection_id);
  // SMTP uses its own password when one was saved and otherwise the shared one. Any other purpose
  // gets the shared one.
  const password = (purpose === "smtp" && fields?.smtp_password) || fields?.password;
  if (!password) throw new SecretStoreError("not_found", `秘密库里没有这条连接的口令：${connection_id}`);
  return password;
}
