import { rename, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { ImapFlow } from "imapflow";
import { passwordOf, type Dovecot } from "./dovecot.ts";
import type { TestTls } from "./test-tls.ts";

export interface Delivery {
  /** "INBOX" when absent. */
  folder?: string;
  /** When the server received the mail, to the second; now when absent. */
  internalDate?: Date | string;
  flags?: string[];
}

export interface MailInFolder {
  uid: number;
  messageId: string | undefined;
  subject: string | undefined;
  flags: string[];
  source: string;
}

interface ServerSettings {
  host: string;
  port: number;
  secure: boolean;
  user: string;
}

/** One mailbox of the mail world, as its provider and a second mail client see it. */
export class TestMailbox {
  readonly address: string;
  readonly password: string;
  readonly imap: ServerSettings;
  readonly smtp: ServerSettings;
  /** What SMTP accepts from now on. Assign another to see a login go stale. */
  smtpPassword: string;
  /** Whether the provider files what SMTP took under Sent by itself. */
  filesSent = false;
  private readonly dovecot: Dovecot;
  private readonly certificate: string | undefined;
  private bulkDelivered = 0;

  constructor(address: string, dovecot: Dovecot, smtpPort: number, tls: TestTls | undefined) {
    this.address = address;
    this.password = this.smtpPassword = passwordOf(address);
    this.imap = { host: "127.0.0.1", port: dovecot.port, secure: tls?.mode === "implicit", user: address };
    this.smtp = { ...this.imap, port: smtpPort };
    this.dovecot = dovecot;
    this.certificate = tls?.cert;
  }

  /** Answers the mail's UID. */
  deliver(raw: string | Uint8Array, { folder = "INBOX", internalDate, flags }: Delivery = {}): Promise<number> {
    return this.asClient(async (client) => {
      const stored = await client.append(folder, Buffer.from(raw), flags, internalDate);
      if (!stored || stored.uid === undefined) throw new Error(`${folder} took no mail`);
      return stored.uid;
    });
  }

  /** Into INBOX and in this order, as a delivery agent would: thousands take a second. */
  async deliverMany(raws: Iterable<string | Uint8Array>, internalDate: Date | string = new Date()): Promise<void> {
    const at = new Date(internalDate);
    const maildir = this.dovecot.maildirOf(this.address);
    for (const raw of raws) {
      const name = `${1e9 + this.bulkDelivered++}.bulk`;
      // A poll under way must not find it half written, or without its date.
      const draft = join(maildir, "tmp", name);
      await writeFile(draft, raw, { mode: 0o644 });
      await utimes(draft, at, at);
      await rename(draft, join(maildir, "new", name));
    }
    await this.asClient((client) => client.mailboxOpen("INBOX"));
  }

  mails(folder = "INBOX"): Promise<MailInFolder[]> {
    return this.asClient(async (client) => {
      if ((await client.mailboxOpen(folder, { readOnly: true })).exists === 0) return [];
      const fetched = await client.fetchAll("1:*", { uid: true, envelope: true, flags: true, source: true });
      return fetched.map(({ uid, envelope, flags, source }) => ({
        uid,
        messageId: envelope?.messageId,
        subject: envelope?.subject,
        flags: [...(flags ?? [])].filter((flag) => flag !== "\\Recent"),
        source: source?.toString() ?? "",
      }));
    });
  }

  folders(): Promise<string[]> {
    return this.asClient(async (client) => (await client.list()).map(({ path }) => path));
  }

  async createFolder(path: string): Promise<void> {
    await this.asClient((client) => client.mailboxCreate(path));
  }

  move(uid: number, from: string, to: string): Promise<void> {
    return this.asClient(async (client) => {
      await client.mailboxOpen(from);
      const moved = await client.messageMove(String(uid), to, { uid: true });
      if (!moved || !moved.uidMap?.has(uid)) throw new Error(`UID ${uid} was not moved from ${from} to ${to}`);
    });
  }

  /** As after the provider rebuilt the folder. */
  async changeUidValidity(folder = "INBOX"): Promise<void> {
    const { uidValidity } = await this.asClient((client) => client.mailboxOpen(folder));
    await this.dovecot.doveadm(
      "mailbox",
      "update",
      "-u",
      this.address,
      "--uid-validity",
      `${uidValidity + 1000n}`,
      folder,
    );
  }

  /** Anything else that a second client might do. */
  async asClient<T>(act: (client: ImapFlow) => Promise<T>): Promise<T> {
    const { user, ...server } = this.imap;
    const client = new ImapFlow({
      ...server,
      tls: { ca: this.certificate },
      auth: { user, pass: this.password },
      logger: false,
    });
    // A lost connection also rejects the command that waits on it.
    client.on("error", () => {});
    try {
      await client.connect();
      const result = await act(client);
      await client.logout();
      return result;
    } finally {
      client.close();
    }
  }
}
