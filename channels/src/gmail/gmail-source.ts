/*
 * Reads one folder of a Gmail mailbox and turns its messages into raw emails with numeric UIDs
 * derived from the time of receipt. Each fetch lists summaries with a search, sorts them by UID,
 * and then gets the raw text one message at a time. The mailbox state remembers which UIDs were
 * handed on and which Gmail ids they stand for; polling uses it to skip mail, and archiving to
 * find it again. Fetched mails also feed the thread index, from which a mailer that shares it can
 * place replies. Failures while fetching mail are rethrown as channel errors.
 */
import { DAY_MS } from "@plenvaro/contracts/durations";
import { recordOf, textOf } from "@plenvaro/contracts/lenient";
import { ChannelError } from "../delivery/channel-error.ts";
import { failureText } from "../email/failure-text.ts";
import {
  DEFAULT_MAIL_BATCH,
  INBOX,
  type MailHealth,
  type MailSource,
  type RawEmail,
  SEEN,
} from "../email/mail-source.ts";
import { folderKindOf } from "../messages/folders.ts";
import { isDeskRoute } from "../messages/kinds.ts";
import { parseHeadersBlock, splitEntity } from "../notifications/mime.ts";
import {
  fetchMessage,
  findByMessageId,
  GMAIL_ACTIONS,
  gmailHealth,
  type GmailMessage,
  type GmailRun,
  type Listing,
  listMessages,
  PAGE_SIZE,
  recordsIn,
} from "./actions.ts";
import { folderSearch, gmailLabelId } from "./labels.ts";
import { GmailMailboxState, type GmailThreadIndex, gmailUid, type KnownUids, receivedMsOf } from "./mailbox-state.ts";
import type { SpamSummary } from "./spam-rescue.ts";

export const GMAIL_RESCAN_WINDOW_MS = 7 * DAY_MS;
const SENT = "SENT";
/**
 * Page limit for polling and for history without an end date.
 */
const MAX_PAGES = 5;
/**
 * Ceiling for history with an end date, where the limit asked for sets the number of pages.
 */
const MAX_DATE_PAGES = 20;
const MAX_SPAM_PAGES = 2;

export interface GmailSourceOptions {
  run: GmailRun;
  folder?: string;
  /**
   * Pass the same state to the sources of one mailbox. Otherwise each keeps its own, and a mail
   * handed on by one can't be archived through another.
   */
  state?: GmailMailboxState;
  /**
   * Takes the place of the state's own thread index when given.
   */
  threads?: GmailThreadIndex;
  batch?: number;
  now?: () => number;
  /** The UIDs of this mailbox that the message store has. */
  known?: KnownUids;
  rescanWindowMs?: number;
}

type Listed = [uid: number, summary: GmailMessage];

/** One folder of a Gmail mailbox, read through the connector. */
export class GmailConnectorMailSource implements MailSource {
  private readonly options: GmailSourceOptions;
  private readonly run: GmailRun;
  private readonly folder: string;
  private readonly state: GmailMailboxState;

  constructor(options: GmailSourceOptions) {
    this.options = options;
    this.run = options.run;
    this.folder = options.folder ?? INBOX;
    this.state = options.state ?? new GmailMailboxState();
  }

  /** Also gives unknown mail below the cursor, which arrived late or was moved into the folder. */
  fetchSince(since_uid: number, limit = this.options.batch ?? DEFAULT_MAIL_BATCH): Promise<RawEmail[]> {
    const { now = Date.now, known, rescanWindowMs = GMAIL_RESCAN_WINDOW_MS } = this.options;
    return reading("Gmail 拉取失败", async () => {
      // Must finish before the filter below, or stored mail under the cursor would be fetched
      // again.
      if (known) await this.state.seedKnown(known);
      // However long the pause was and however much came in it, the listing reaches back to the cursor.
      const cursor_ms = since_uid > 0 ? receivedMsOf(since_uid) : Infinity;
      // The earlier of the two starts wins. With a 7-day window and a cursor 10 days back, the
      // search begins 10 days and one second ago. Without a cursor, Infinity leaves the window to
      // decide.
      const start = seconds(Math.min(now() - rescanWindowMs, cursor_ms - 1000));
      const listed = await this.list(`after:${start}`, {
        maxPages: MAX_PAGES,
        goesOn: (oldest) => oldest.received_ms >= cursor_ms,
      });
      const fetched: [RawEmail, string][] = [];
      for (const [uid, summary] of listed) {
        // The list rises by UID, so a full batch holds the oldest mails and the newer ones wait
        // for a later call. Mails without raw text don't count towards the limit.
        if (fetched.length >= limit) break;
        // Above the cursor everything is fetched, known or not. At or below it, only what is
        // unknown.
        const mail = uid > since_uid || !this.state.known.has(uid) ? await this.fetchRaw([uid, summary]) : undefined;
        if (mail) fetched.push([mail, summary.id]);
      }
      // Only now: a read that fails halfway hands nothing on.
      for (const [{ uid }, id] of fetched) this.state.track(uid, id);
      return fetched.map(([mail]) => mail);
    });
  }

  fetchSinceDate(since: string, limit: number, { before = "" }: { before?: string } = {}): Promise<RawEmail[]> {
    return reading("Gmail 回看历史失败", async () => {
      // A missing `before` parses to NaN, which listRange takes as no end date.
      const listed = await this.listRange(Date.parse(since), Date.parse(before), limit);
      const mails: RawEmail[] = [];
      // Keeps the newest `limit` entries. The Math.max matters for short lists: with 4 listed and
      // a limit of 5, slice(-1) would keep just the last one.
      for (const entry of listed.slice(Math.max(0, listed.length - limit))) {
        const mail = await this.fetchRaw(entry);
        if (mail) mails.push(mail);
      }
      // These mails aren't tracked, so reading history neither marks them as known nor makes them
      // archivable.
      return mails;
    });
  }

  listSpam(days: number): Promise<SpamSummary[]> {
    return reading("Gmail 列垃圾邮件失败", async () => {
      // Whole days, at least one: 0.5 becomes 1d and 2.9 becomes 2d.
      const query = `in:spam newer_than:${Math.max(1, Math.floor(days))}d`;
      const summaries = await listMessages(this.run, { query, includeSpamTrash: true, maxPages: MAX_SPAM_PAGES });
      return summaries.map(({ id, thread_id, sender, subject, snippet, received_ms }) => ({
        gmail_id: id,
        ...(thread_id && { thread_id }),
        from: sender,
        subject,
        ...(snippet && { snippet }),
        ...(received_ms > 0 && { at: new Date(received_ms).toISOString() }),
      }));
    });
  }

  fetchSpamRaw(gmail_id: string): Promise<RawEmail | undefined> {
    return reading("Gmail 取垃圾邮件原文失败", async () => {
      const message = await fetchMessage(this.run, gmail_id, "raw");
      return message.raw ? rawEmailOf(message, gmailUid(message), "SPAM") : undefined;
    });
  }

  /** Only for mail that this process has handed on. */
  async archive(uid: number, folder: string, mark_read: boolean): Promise<boolean> {
    // Filled by fetchSince and limited in size, so a UID whose entry has been pushed out gives
    // false as well.
    const id = this.state.idOfUid.get(uid);
    if (!id) return false;
    try {
      // Creates the label when it doesn't exist. If no id comes back, the mail still leaves the
      // inbox, just without a label.
      const label = await gmailLabelId(this.run, this.state.labelIds, folder, true);
      const removeLabelIds = mark_read ? ["INBOX", "UNREAD"] : ["INBOX"];
      await this.run(GMAIL_ACTIONS.modify, {
        messageIds: [id],
        ...(label && { addLabelIds: [label] }),
        removeLabelIds,
      });
      return true;
    } catch {
      // The caller reports it. The user may have deleted the label, so the next move looks it up again.
      this.state.labelIds.delete(folder.toLowerCase());
      return false;
    }
  }

  /** The inbox, the sent mail, and the labels under which the desks file. */
  async listFolders(): Promise<string[]> {
    const { labels } = recordOf(await this.run(GMAIL_ACTIONS.listLabels, {}));
    const names = recordsIn(labels).map(({ name }) => textOf(name));
    return [INBOX, SENT, ...names.filter((name) => isDeskRoute(folderKindOf(name)))];
  }

  async findMessageId(message_id: string): Promise<typeof SENT | undefined> {
    return (await findByMessageId(this.run, message_id)) && SENT;
  }

  health(): Promise<MailHealth> {
    return gmailHealth(this.run);
  }

  private async listRange(since_ms: number, before_ms: number, limit: number): Promise<Listed[]> {
    const after = `after:${seconds(since_ms)}`;
    if (Number.isNaN(before_ms)) return this.list(after, { maxPages: MAX_PAGES });
    // Gmail's bound excludes its whole second.
    const maxPages = Math.min(MAX_DATE_PAGES, Math.max(1, Math.ceil(limit / PAGE_SIZE)));
    // Asks for one second more and then cuts by the millisecond. For 10,500 ms the search says
    // before:11, and the filter drops what came from 10,500 on.
    const listed = await this.list(`${after} before:${seconds(before_ms) + 1}`, { maxPages });
    return listed.filter(([uid]) => receivedMsOf(uid) < before_ms);
  }

  /** By rising UID, each once. */
  private async list(terms: string, paging: Pick<Listing, "maxPages" | "goesOn">): Promise<Listed[]> {
    const search = folderSearch(this.folder);
    const summaries = await listMessages(this.run, { ...search, query: `${search.query} ${terms}`, ...paging });
    // A Map keeps the last value for a repeated key. Reversing first lets the summary that was
    // listed first win.
    const byUid = new Map(summaries.toReversed().map((summary) => [gmailUid(summary), summary]));
    // 0 means that there was no usable id or time of receipt, so such a mail has no place in the
    // order.
    byUid.delete(0);
    return [...byUid].toSorted(([a], [b]) => a - b);
  }

  private async fetchRaw([uid, summary]: Listed): Promise<RawEmail | undefined> {
    const fetched = await fetchMessage(this.run, summary.id, "raw");
    if (!fetched.raw) return undefined;
    const labels = fetched.labels ?? summary.labels;
    // `||`, because 0 stands for an unknown time here.
    const received_ms = fetched.received_ms || summary.received_ms;
    // Keeps the UID from the listing, so the mail carries the number that was compared with the
    // cursor.
    const mail = rawEmailOf({ ...fetched, labels, received_ms }, uid, this.folder);
    const message_id = parseHeadersBlock(splitEntity(mail.source).head)["message-id"]?.[0];
    (this.options.threads ?? this.state.threads).set(message_id, fetched.thread_id || summary.thread_id);
    return mail;
  }
}

/**
 * `bytes` is the exact message, while `source` is the same decoded as UTF-8, which can lose other
 * encodings. Without labels the mail counts as seen.
 */
function rawEmailOf({ raw, labels = [], received_ms }: GmailMessage, uid: number, mailbox: string): RawEmail {
  const bytes = Buffer.from(raw, "base64url");
  return {
    uid,
    mailbox,
    source: bytes.toString(),
    bytes,
    ...(received_ms > 0 && { internal_date: new Date(received_ms).toISOString() }),
    flags: labels.includes("UNREAD") ? [] : [SEEN],
  };
}

async function reading<T>(failure: string, read: () => Promise<T>): Promise<T> {
  try {
    // The await is needed: a promise returned directly would reject outside this try.
    return await read();
  } catch (cause) {
    // A ChannelError keeps its code; any other failure counts as the provider being unavailable.
    const code = cause instanceof ChannelError ? cause.code : "provider_unavailable";
    throw new ChannelError(code, `${failure}：${failureText(cause)}`, undefined, { cause });
  }
}

/**
 * Gmail's after: and before: are given whole seconds here. Times before 1970 become 0.
 */
function seconds(ms: number): number {
  return Math.max(0, Math.floor(ms / 1000));
}
