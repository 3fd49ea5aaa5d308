import { folderKindOf, folderPathFor, type FolderKind } from "../../messages/folders.ts";
import type { DeskRoute } from "../../messages/kinds.ts";
import type { MessageRecord } from "../../messages/message.ts";
import type { RawEmail } from "../mail-source.ts";
import { archiveMail, observation } from "../mailbox-actions.ts";
import { mailOriginOf } from "../parsing/mail-origin.ts";
import { mailRecordId, recordOfMail } from "../parsing/mail-record.ts";
import { parseMail } from "../parsing/parse-mail.ts";
import { MailThreads } from "../threads/mail-threads.ts";
import type { IntakeMode, MailboxSyncOptions, SyncAccount, SyncReport } from "./sync-options.ts";
import type { TriageRetries } from "./triage-retries.ts";

/** Mail in these is stored, and sorted only if it turns up elsewhere. */
const UNSORTED_FOLDERS: ReadonlySet<FolderKind> = new Set(["sent", "drafts", "spam", "trash"]);

/** One mailbox's turn in a sync. */
export interface Round {
  account: SyncAccount;
  report: SyncReport;
}

/**
 * The road of one mail: stored, sorted, handed over, moved. The verdict is written last and marks the road as done, so a mail
 * that a crash left halfway takes the rest of it when it is met again.
 */
export class MailIntake {
  private readonly options: MailboxSyncOptions;
  private readonly retries: TriageRetries;
  private readonly threads: MailThreads;

  constructor(options: MailboxSyncOptions, retries: TriageRetries) {
    this.options = options;
    this.retries = retries;
    this.threads = new MailThreads({ ...options, messages: options.store });
  }

  /** A mail from before the floor is left out, unless the store has it already. */
  async take(round: Round, raw: RawEmail, { historical, floor_ms }: IntakeMode & { floor_ms: number }): Promise<void> {
    const { workspace_id, store, clock } = this.options;
    const { address: account, special } = round.account;
    const received_at = clock.now();
    const mail = await parseMail(raw, received_at);
    const id = mailRecordId(workspace_id, account, mail.message_id);
    const place = {
      folder: raw.mailbox,
      folder_kind: special?.get(raw.mailbox) ?? folderKindOf(raw.mailbox),
      uid: raw.uid,
    };

    let record = store.update(id, place);
    const met_again = record !== undefined;
    if (!record) {
      if (Date.parse(raw.internal_date ?? mail.date) < floor_ms) return;
      const thread_id = this.threads.place(mail, account);
      record = recordOfMail(mail, raw, { id, workspace_id, account, ...place, thread_id, received_at }, this.options);
      store.put(record);
      round.report.fetched++;
    }
    if (record.triage || record.triage_failure) return;
    await this.options.on_stored?.(record, { historical, met_again });
    await this.sort(round, record, raw, { historical });
  }

  /** A failure is noted on the record, and the mail comes up again later. */
  async sort(round: Round, record: MessageRecord, raw: RawEmail, mode: IntakeMode): Promise<void> {
    if (UNSORTED_FOLDERS.has(record.folder_kind)) {
      if (record.triage_failure) this.options.store.update(record.id, { triage_failure: undefined });
      return;
    }
    try {
      await this.triageAndRoute(round, record, raw, mode);
    } catch (error) {
      this.retries.noteTriageFailure(round.account.address, record, error, mode);
    }
  }

  private async triageAndRoute(round: Round, unsorted: MessageRecord, raw: RawEmail, mode: IntakeMode): Promise<void> {
    const { store } = this.options;
    const triage = await this.options.triage(unsorted, mode);
    // While the model thought, a person may have sorted, taken or erased the mail.
    const current = store.get(unsorted.id);
    if (!current || current.triage) return;
    const record = { ...current, labels: [...new Set([...current.labels, ...triage.labels])] };

    if (!mode.historical && !record.handled) {
      if (record.labels.length > current.labels.length) store.put(record);
      const ownAddresses = this.options.accounts().flatMap(({ address, aliases = [] }) => [address, ...aliases]);
      const may_start_run = mailOriginOf(record, ownAddresses) === "person";
      const desk = await this.options.handOver?.({ record: { ...record, triage }, raw, may_start_run });
      if (desk) await this.fileUnder(desk, round, record.id, raw);
      store.update(record.id, { triage: store.get(record.id)?.triage ?? triage, triage_failure: undefined });
    } else {
      store.put({ ...record, triage, triage_failure: undefined });
    }
    round.report.triaged++;
  }

  private async fileUnder(desk: DeskRoute, { account, report }: Round, id: string, raw: RawEmail): Promise<void> {
    const { store, on_mailbox_action } = this.options;
    const record = store.update(id, { route: desk });
    if (record?.folder_kind !== "inbox" || record.uid === undefined) return;
    if (account.shadow_mode) return on_mailbox_action?.(observation(account.address, raw, "shadow_mode"));

    const to_folder = folderPathFor(desk, account.folders);
    const action = await archiveMail(account.sourceOf(record.folder), raw, {
      account: account.address,
      to_folder,
      mark_read: true,
    });
    on_mailbox_action?.(action);
    if (action.status !== "completed") return;
    // Its UID in the desk's folder is learnt when that folder is synced.
    const flags = { ...(store.get(id) ?? record).flags, read: true };
    store.update(id, { folder: to_folder, folder_kind: desk, uid: undefined, flags });
    report.moved++;
  }
}
