import { scanFolder } from "../folder-scan.ts";
import type { RawEmail } from "../mail-source.ts";
import { isHistorical } from "../mailbox-actions.ts";
import { rawEmailOfRecord } from "../parsing/raw-copy.ts";
import { claimScan, type ScanLease } from "../scan-lease.ts";
import { Backfills, DEFAULT_BACKFILL_DAYS } from "./backfills.ts";
import { readHistory, type MailHistory } from "./mail-history.ts";
import { MailIntake, type Round } from "./mail-intake.ts";
import type { MailboxSyncOptions, SyncAccount, SyncReport } from "./sync-options.ts";
import { TriageRetries } from "./triage-retries.ts";

/** The process does nothing else while these are written. */
const MAILS_PER_COMMIT = 50;

/** The key of a mailbox's cursors, faults and lease. The channel poll has its own, under the bare address. */
export const syncKeyOf = (address: string): string => `msg:${address}`;

/** Keeps the message store a copy of the brand's mailboxes. */
export class MailboxSync {
  private readonly options: MailboxSyncOptions;
  private readonly backfills: Backfills;
  private readonly retries: TriageRetries;
  private readonly intake: MailIntake;
  private readonly stopping = new AbortController();
  private readonly underWay = new Set<Promise<unknown>>();

  constructor(options: MailboxSyncOptions) {
    this.options = options;
    this.backfills = new Backfills(options);
    this.retries = new TriageRetries(options);
    this.intake = new MailIntake(options, this.retries);
  }

  /** One round over every mailbox that no other round is reading. */
  sync(): Promise<SyncReport> {
    const syncing = this.syncAccounts();
    this.underWay.add(syncing);
    return syncing.finally(() => this.underWay.delete(syncing));
  }

  /** Asks for older mail, which the next rounds fetch. Answers the new floor. */
  backfill(address: string, days = DEFAULT_BACKFILL_DAYS): string {
    return new Date(this.backfills.request(address, days)).toISOString();
  }

  backfillFloor(address: string): string {
    return new Date(this.backfills.floorOf(address)).toISOString();
  }

  /** A mailbox's correspondence since the time, however far back the store reaches. It takes no lease: it only reads. */
  async history(address: string, since: string): Promise<MailHistory> {
    const account = this.options.accounts().find((known) => known.address === address.toLowerCase());
    if (!account) return { records: [], supported: false };
    const reading = readHistory(this.options, account, Date.parse(since), this.stopping.signal);
    this.underWay.add(reading);
    return reading.finally(() => this.underWay.delete(reading));
  }

  /** For good. Settles when the mail at hand is done, after which the stores may be closed. */
  async stop(): Promise<void> {
    this.stopping.abort();
    await Promise.allSettled(this.underWay);
  }

  private async syncAccounts(): Promise<SyncReport> {
    const { state, clock, scan_owner: owner } = this.options;
    const report: SyncReport = { accounts: 0, folders: 0, fetched: 0, triaged: 0, moved: 0, failed: [] };
    for (const account of this.options.accounts()) {
      if (this.stopping.signal.aborted) break;
      report.accounts++;
      using lease = claimScan({ state, clock, key: syncKeyOf(account.address), owner }, this.stopping.signal);
      if (lease) await this.syncAccount({ account, report }, lease);
    }
    return report;
  }

  private async syncAccount(round: Round, lease: ScanLease): Promise<void> {
    const { account, report } = round;
    const failed = new Set<string>();
    for (const folder of account.folders) {
      report.folders++;
      if (!(await this.contained(lease, () => this.syncFolder(round, lease, folder)))) failed.add(folder);
    }
    await this.contained(lease, () => this.retryFailedTriage(round, lease));
    for (const folder of account.folders.filter((path) => !failed.has(path))) {
      if (!(await this.contained(lease, () => this.backfillFolder(round, lease, folder)))) failed.add(folder);
    }
    for (const folder of failed) report.failed.push(`${account.address}/${folder}`);
  }

  private async syncFolder(round: Round, lease: ScanLease, folder: string): Promise<void> {
    const { state, clock, on_error, on_folder_fault } = this.options;
    const { account } = round;
    const floor_ms = this.floorOf(account);
    await scanFolder({
      state,
      lease,
      folder,
      source: account.sourceOf(folder),
      at: clock.now(),
      first_since: new Date(floor_ms).toISOString(),
      beforeBatch: (mails) => this.storeHistory(round, lease, mails, floor_ms),
      handle: (raw) => this.intake.take(round, raw, { historical: isHistorical(raw, account), floor_ms }),
      afterBatch: () => this.flush(),
      onRebuilt: () => this.forgetUids(account.address, folder),
      onError: (error) => on_error?.(error),
      onFault: (recorded) => on_folder_fault?.({ account: account.address, ...recorded }),
    });
  }

  /** Only history is stored ahead: what a new mail sets in motion finds the store as it was when that mail came. */
  private async storeHistory(round: Round, lease: ScanLease, mails: RawEmail[], floor_ms: number): Promise<void> {
    const history = mails.filter((raw) => isHistorical(raw, round.account));
    while (history.length > 0) {
      lease.renew();
      await this.intake.storeAhead(round, history.splice(0, MAILS_PER_COMMIT), floor_ms);
    }
  }

  /** A cursor is written through to the disk and these two stores are not. It must not outlast the mail that it has passed. */
  private flush(): void {
    this.options.rawStore?.flush();
    this.options.store.flush();
  }

  /** The old UIDs may name other mail now, which a flag or a move would hit. Mail that is still there gets its new one. */
  private forgetUids(account: string, folder: string): void {
    const { store } = this.options;
    const records = store.list({ account, folder, limit: Number.MAX_SAFE_INTEGER });
    store.transaction(() => records.forEach((record) => store.put({ ...record, uid: undefined })));
  }

  private async retryFailedTriage(round: Round, lease: ScanLease): Promise<void> {
    for (const record of this.retries.takeDue(round.account.address)) {
      const raw = rawEmailOfRecord(record, this.options.rawStore);
      await this.intake.sort(round, record, raw, { historical: record.triage_failure?.historical });
      lease.renew();
    }
  }

  private backfillFolder(round: Round, lease: ScanLease, folder: string): Promise<void> {
    const { state, on_error } = this.options;
    return this.backfills.advance(round.account, folder, async (mails) => {
      // What lies above the cursor has just arrived. The next round takes it in as new mail.
      const last_uid = state.cursor(lease.key, folder)?.last_uid ?? 0;
      for (const raw of mails.filter((mail) => mail.uid <= last_uid || isHistorical(mail, round.account))) {
        lease.renew();
        // One old mail that can't be stored must not hold up the range for ever.
        await this.intake
          .take(round, { ...raw, mailbox: folder }, { historical: true, floor_ms: -Infinity })
          .catch((error: unknown) => on_error?.(error));
      }
    });
  }

  /** Mail that came since the mailbox was connected is never too old, however long the server was off. */
  private floorOf({ address, connected_at }: SyncAccount): number {
    return Math.min(
      this.backfills.floorOf(address),
      connected_at === undefined ? Infinity : Date.parse(connected_at) - 1000,
    );
  }

  /** False when the step failed, which stops neither the other steps nor the other mailboxes. */
  private async contained(lease: ScanLease, step: () => Promise<void>): Promise<boolean> {
    try {
      lease.renew();
      await step();
      return true;
    } catch (error) {
      if (this.stopping.signal.aborted) return true;
      this.options.on_error?.(error);
      return false;
    }
  }
}
