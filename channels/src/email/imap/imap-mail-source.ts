import { ChannelError } from "../../delivery/channel-error.ts";
import { failureText } from "../failure-text.ts";
import {
  DEFAULT_MAIL_BATCH,
  INBOX,
  SEEN,
  type FolderInfo,
  type FolderStart,
  type MailHealth,
  type MailSource,
  type RawEmail,
} from "../mail-source.ts";
import { withImap, type ImapClient, type ImapOptions } from "./imap-client.ts";
import {
  BY_UID,
  fetchMails,
  intoFolder,
  searchAround,
  searchUids,
  uidsReceivedIn,
  uidsWeighing,
} from "./imap-commands.ts";

export const DEFAULT_SENT_FOLDERS: readonly string[] = [
  "Sent",
  "Sent Items",
  "Sent Messages",
  "INBOX.Sent",
  "[Gmail]/Sent Mail",
  "已发送",
];

const FETCH_FAILED = "IMAP 拉取失败";
/** A batch is held in memory whole, so one of large mails is cut short. */
const BATCH_BYTES = 32 * 1024 * 1024;
const READ_ONLY = { readOnly: true };

/** One folder of an IMAP mailbox. Every operation has a connection of its own, and nothing is kept between two. */
export class ImapMailSource implements MailSource {
  private readonly options: ImapOptions;
  private readonly mailbox: string;

  constructor(options: ImapOptions) {
    this.options = options;
    this.mailbox = options.config.mailbox ?? INBOX;
  }

  /** The same account's source for another folder. */
  inFolder(mailbox: string): ImapMailSource {
    return new ImapMailSource({ ...this.options, config: { ...this.options.config, mailbox } });
  }

  fetchSince(since_uid: number, limit = this.options.config.batch ?? DEFAULT_MAIL_BATCH): Promise<RawEmail[]> {
    return withImap(this.options, FETCH_FAILED, async (client) => {
      if ((await client.mailboxOpen(this.mailbox, READ_ONLY)).exists === 0) return [];
      // The UIDs first, since a fetch of "N:*" downloads all of it even when left early. That range also always holds the
      // folder's last mail.
      const found = await searchUids(client, { uid: `${Math.max(1, since_uid + 1)}:*` });
      const waiting = found.filter((uid) => uid > since_uid);
      const mails: RawEmail[] = [];
      while (mails.length < limit && waiting.length > 0) {
        const wanted = waiting.splice(0, limit - mails.length);
        const uids = await uidsWeighing(client, wanted, BATCH_BYTES);
        mails.push(...(await fetchMails(client, this.mailbox, uids)));
        if (uids.length < wanted.length) break;
      }
      return mails;
    });
  }

  fetchSinceDate(since: string, limit: number, { before }: { before?: string } = {}): Promise<RawEmail[]> {
    return withImap(this.options, FETCH_FAILED, async (client) => {
      await client.mailboxOpen(this.mailbox, READ_ONLY);
      const uids = await uidsReceivedIn(
        client,
        Date.parse(since),
        before === undefined ? undefined : Date.parse(before),
      );
      return fetchMails(client, this.mailbox, uids.slice(Math.max(0, uids.length - limit)));
    });
  }

  startAt(time: string): Promise<FolderStart> {
    return withImap(this.options, FETCH_FAILED, async (client) => {
      const { uidValidity, uidNext, exists } = await client.mailboxOpen(this.mailbox, READ_ONLY);
      const [first] = exists === 0 ? [] : await searchAround(client, Date.parse(time));
      // Some servers don't tell the next UID.
      const last_uid = exists === 0 ? 0 : (first ?? (uidNext || 1)) - 1;
      return { uid_validity: Number(uidValidity ?? 0), last_uid, at_end: first === undefined };
    });
  }

  uidValidity(): Promise<number> {
    return this.orElse(0, async (client) =>
      Number((await client.mailboxOpen(this.mailbox, READ_ONLY)).uidValidity ?? 0),
    );
  }

  archive(uid: number, folder: string, mark_read: boolean): Promise<boolean> {
    return this.withMail(uid, async (client) => {
      if (mark_read) await client.messageFlagsAdd(String(uid), [SEEN], BY_UID);
      return (await intoFolder(client, folder, () => client.messageMove(String(uid), folder, BY_UID))) !== false;
    });
  }

  appendMessage(folder: string, raw: string | Uint8Array, { seen, date }: { seen?: boolean; date?: string } = {}) {
    return this.orElse(false, async (client) =>
      Boolean(
        await intoFolder(client, folder, () => client.append(folder, Buffer.from(raw), seen ? [SEEN] : [], date)),
      ),
    );
  }

  markRead(uid: number): Promise<boolean> {
    return this.changeFlags(uid, { add: [SEEN] });
  }

  /** System flags and keywords alike. */
  changeFlags(uid: number, { add = [], remove = [] }: { add?: string[]; remove?: string[] }): Promise<boolean> {
    return this.withMail(uid, async (client) => {
      const added = add.length === 0 || (await client.messageFlagsAdd(String(uid), add, BY_UID));
      return added && (remove.length === 0 || client.messageFlagsRemove(String(uid), remove, BY_UID));
    });
  }

  /** Whether the folder keeps flags of the client's own choosing, which labels are written as. */
  supportsKeywords(): Promise<boolean> {
    return this.orElse(
      false,
      async (client) => (await client.mailboxOpen(this.mailbox)).permanentFlags?.has("\\*") === true,
    );
  }

  listFolderInfo(): Promise<FolderInfo[]> {
    return this.orElse([], async (client) =>
      (await client.list())
        .filter(({ flags }) => !flags.has("\\Noselect"))
        .map(({ path, specialUse }) => ({ path, ...(specialUse && { special_use: specialUse }) })),
    );
  }

  async listFolders(): Promise<string[]> {
    return (await this.listFolderInfo()).map(({ path }) => path);
  }

  findMessageId(message_id: string, folders: readonly string[] | undefined = this.options.config.sent_folders) {
    const header = { "message-id": message_id.startsWith("<") ? message_id : `<${message_id}>` };
    return withImap(this.options, "IMAP 对账搜索失败", async (client) => {
      for (const folder of folders ?? (await sentFoldersOf(client))) {
        const hits = await client
          .mailboxOpen(folder, READ_ONLY)
          .then(() => searchUids(client, { header }))
          // A folder that is missing or can't be searched holds no evidence; the next one may.
          .catch(() => []);
        if (hits.length > 0) return folder;
      }
      return undefined;
    });
  }

  async health(): Promise<MailHealth> {
    try {
      await withImap(this.options, "IMAP 登录失败", (client) => client.mailboxOpen(this.mailbox, READ_ONLY));
      return { ok: true };
    } catch (error) {
      const cause = error instanceof ChannelError ? error.details?.cause : undefined;
      return { ok: false, detail: `imap: ${failureText(cause ?? error)}` };
    }
  }

  /** A server answers "OK" to a command for a UID that is gone, so the mail is looked for first. */
  private withMail(uid: number, work: (client: ImapClient) => Promise<boolean>): Promise<boolean> {
    return this.orElse(false, async (client) => {
      await client.mailboxOpen(this.mailbox);
      return (await searchUids(client, { uid: String(uid) })).includes(uid) && work(client);
    });
  }

  /** For the operations that must not fail a round: the neutral answer tells the caller, and `health` tells the reason. */
  private orElse<T>(neutral: T, work: (client: ImapClient) => Promise<T>): Promise<T> {
    return withImap(this.options, "IMAP 操作失败", work).catch(() => neutral);
  }
}

/** The folder that the server marks as sent mail, whatever its language, before the usual names. */
async function sentFoldersOf(client: ImapClient): Promise<Set<string>> {
  const marked = (await client.list()).filter(({ specialUse }) => specialUse === "\\Sent");
  return new Set([...marked.map(({ path }) => path), ...DEFAULT_SENT_FOLDERS]);
}
