import { DAY_MS } from "@plenvaro/contracts/durations";
import { folderKindOf, type FolderKind } from "../../messages/folders.ts";
import type { MessageRecord } from "../../messages/message.ts";
import type { MailSource, RawEmail } from "../mail-source.ts";
import { mailRecordId, recordOfMail } from "../parsing/mail-record.ts";
import { parseMail } from "../parsing/parse-mail.ts";
import { MailThreads } from "../threads/mail-threads.ts";
import { readSegment } from "./backfills.ts";
import type { MailboxSyncOptions, SyncAccount } from "./sync-options.ts";

/** The records are all in memory at once. Past this many, a folder's older mail is left out. */
const MOST_MAILS_PER_FOLDER = 5_000;
const NO_CORRESPONDENCE: ReadonlySet<FolderKind> = new Set(["drafts", "spam", "trash"]);

export interface MailHistory {
  /** Oldest first. A mail that the store has is given as it is stored, with its verdict. */
  records: MessageRecord[];
  /** False for a mailbox that is unknown or can't be read by date. */
  supported: boolean;
}

type FoundMail = MessageRecord & { message_id: string };

/** Reads a mailbox's past at the provider. Nothing is stored, sorted or marked as read, and no cursor moves. */
export async function readHistory(
  options: MailboxSyncOptions,
  account: SyncAccount,
  since: number,
  signal: AbortSignal,
): Promise<MailHistory> {
  const { workspace_id, store, clock, on_error } = options;
  const now = clock.now();
  const found = new Map<string, FoundMail>();
  for (const folder of account.folders) {
    const folder_kind = account.special?.get(folder) ?? folderKindOf(folder);
    if (NO_CORRESPONDENCE.has(folder_kind)) continue;
    const source = account.sourceOf(folder);
    if (!source.fetchSinceDate) return { records: [], supported: false };

    const place = { workspace_id, account: account.address, folder, folder_kind, thread_id: "", received_at: now };
    // The provider's clock may be ahead of ours.
    for await (const raw of mailsBetween(source, since, Date.parse(now) + DAY_MS, signal)) {
      try {
        const mail = await parseMail(raw, now);
        const id = mailRecordId(workspace_id, account.address, mail.message_id);
        const record = store.get(id) ?? recordOfMail(mail, raw, { ...place, id, uid: raw.uid }, {});
        found.set(id, { ...record, message_id: mail.message_id });
      } catch (error) {
        // One old mail that can't be read must not cost all the others.
        on_error?.(error);
      }
    }
  }
  return { records: threaded([...found.values()], options), supported: true };
}

/** The newest segment first, so that only one segment's attachments are held at a time. A mail at a seam comes twice. */
async function* mailsBetween(
  source: MailSource,
  since: number,
  before: number,
  signal: AbortSignal,
): AsyncGenerator<RawEmail> {
  for (let count = 0; before > since && count < MOST_MAILS_PER_FOLDER;) {
    signal.throwIfAborted();
    const { mails, filled_to } = await readSegment(source, since, before);
    yield* mails;
    count += mails.length;
    before = filled_to;
  }
}

/** Threads them apart from the store, which placing a mail may change. A thread that the store knows keeps its id there. */
function threaded(mails: FoundMail[], { outbox }: MailboxSyncOptions): MessageRecord[] {
  const threads = new MailThreads({ outbox });
  const placed = mails
    .toSorted((a, b) => Date.parse(a.date) - Date.parse(b.date))
    .map((mail) => ({ mail, thread: threads.place(mail, mail.account) }));
  const storedIds = new Map(placed.flatMap(({ mail, thread }) => (mail.thread_id ? [[thread, mail.thread_id]] : [])));
  return placed.map(({ mail, thread }) => ({
    ...mail,
    thread_id: mail.thread_id || (storedIds.get(thread) ?? thread),
  }));
}
