import { folderKindOf, folderPathFor, type FolderKind } from "../../messages/folders.ts";
import type { DeskRoute } from "../../messages/kinds.ts";
import type { MessageRecord } from "../../messages/message.ts";
import type { RawEmail } from "../mail-source.ts";
import { archiveMail, observation } from "../mailbox-actions.ts";
import { mailOriginOf } from "../parsing/mail-origin.ts";
import { mailRecordId, recordOfMail } from "../parsing/mail-record.ts";
import { parseMail, type Mail } from "../parsing/parse-mail.ts";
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

/** What storing a mail came to. "too_old": it was left out. */
type Arrival = { kind: "new" | "met_again"; id: string } | { kind: "too_old" };

/**
 * The road of one mail: stored, sorted, handed over, moved. The verdict is written last and marks the road as done, so a mail
 * that a crash left halfway takes the rest of it when it is met again.
 */
export class MailIntake {
  private readonly options: MailboxSyncOptions;
  private readonly retries: TriageRetries;
  private readonly threads: MailThreads;
  private readonly storedAhead = new WeakMap<RawEmail, Arrival>();

  constructor(options: MailboxSyncOptions, retries: TriageRetries) {
    this.options = options;
    this.retries = retries;
    this.threads = new MailThreads({ ...options, messages: options.store });
  }

  /**
   * Stores mails with one commit, ahead of their `take`: a commit for each would be most of a first sync's time. When that
   * fails, nothing is stored, and `take` finds the mail that is to blame.
   */
  async storeAhead(round: Round, raws: readonly RawEmail[], floor_ms: number): Promise<void> {
    try {
      for (const [raw, arrival] of await this.storeTogether(round, raws, floor_ms)) this.storedAhead.set(raw, arrival);
    } catch {
      // Each mail is tried again by itself, and then a failure is reported and counted.
    }
  }

  /** A mail from before the floor is left out, unless the store has it already. */
  async take(round: Round, raw: RawEmail, { historical, floor_ms }: IntakeMode & { floor_ms: number }): Promise<void> {
    const arrival = this.storedAhead.get(raw) ?? (await this.storeTogether(round, [raw], floor_ms)).get(raw);
    if (!arrival || arrival.kind === "too_old") return;
    // While it waited for its turn, a person may have sorted or erased the mail.
    const record = this.options.store.get(arrival.id);
    if (!record || record.triage || record.triage_failure) return;
    await this.options.on_stored?.(record, { historical, met_again: arrival.kind === "met_again" });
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

  private async storeTogether(
    { account, report }: Round,
    raws: readonly RawEmail[],
    floor_ms: number,
  ): Promise<Map<RawEmail, Arrival>> {
    const { store, rawStore, clock } = this.options;
    const mails = new Map<RawEmail, Mail>();
    for (const raw of raws) mails.set(raw, await parseMail(raw, clock.now()));

    const arrivals = new Map<RawEmail, Arrival>();
    const storeAll = (): void => {
      for (const [raw, mail] of mails) arrivals.set(raw, this.storeOne(account, raw, mail, floor_ms));
    };
    // The copies are committed first, so that no record points to one that a crash took.
    store.transaction(() => (rawStore ? rawStore.transaction(storeAll) : storeAll()));
    for (const { kind } of arrivals.values()) if (kind === "new") report.fetched++;
    return arrivals;
  }

  private storeOne({ address: account, special }: SyncAccount, raw: RawEmail, mail: Mail, floor_ms: number): Arrival {
    const { workspace_id, store, clock } = this.options;
    const id = mailRecordId(workspace_id, account, mail.message_id);
    const place = {
      folder: raw.mailbox,
      folder_kind: special?.get(raw.mailbox) ?? folderKindOf(raw.mailbox),
      uid: raw.uid,
    };
    if (store.update(id, place)) return { kind: "met_again", id };
    if (Date.parse(raw.internal_date ?? mail.date) < floor_ms) return { kind: "too_old" };

    const thread_id = this.threads.place(mail, account);
    store.put(
      recordOfMail(
        mail,
        raw,
        { id, workspace_id, account, ...place, thread_id, received_at: clock.now() },
        this.options,
      ),
    );
    return { kind: "new", id };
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
