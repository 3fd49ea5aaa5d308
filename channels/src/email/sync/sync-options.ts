import type { Clock } from "@plenvaro/core";
import type { MailboxStateStore } from "../../delivery/stores/mailbox-state.ts";
import type { RawSecretPolicy, RawStore } from "../../delivery/stores/raw-store.ts";
import type { FolderKind } from "../../messages/folders.ts";
import type { DeskRoute } from "../../messages/kinds.ts";
import type { MessageRecord, TriageVerdict } from "../../messages/message.ts";
import type { MessageStore } from "../../messages/store/message-store.ts";
import type { FolderFaultReport } from "../folder-scan.ts";
import type { MailSource, RawEmail } from "../mail-source.ts";
import type { MailboxActionRecord, MailboxPolicy } from "../mailbox-actions.ts";
import type { ThreadSources } from "../threads/mail-threads.ts";

export interface SyncAccount extends MailboxPolicy {
  /** In lower case. */
  address: string;
  /** Other addresses that it sends as. */
  aliases?: readonly string[] | undefined;
  /** In the order in which they are synced. `listSyncFolders` gives these and `special`. */
  folders: readonly string[];
  special?: ReadonlyMap<string, FolderKind> | undefined;
  sourceOf(folder: string): MailSource;
}

export interface SyncReport {
  accounts: number;
  folders: number;
  /** Mails that were new to the store. */
  fetched: number;
  triaged: number;
  moved: number;
  /** Each as the address, a slash and the folder. */
  failed: string[];
}

export interface IntakeMode {
  /** Mail from the past is stored and sorted, and sets nothing in motion. */
  historical?: boolean | undefined;
}

export interface HandOver {
  /** With its verdict, which the store gets only afterwards. */
  record: MessageRecord & { triage: TriageVerdict };
  raw: RawEmail;
  /** False for our own mail, a bounce and an auto-reply: rules may act on those, but no run answers them. */
  may_start_run: boolean;
}

export interface MailboxSyncOptions extends Pick<ThreadSources, "threads" | "outbox"> {
  workspace_id: string;
  accounts(): readonly SyncAccount[];
  state: MailboxStateStore;
  store: MessageStore;
  clock: Clock;
  rawStore?: RawStore | undefined;
  raw_secret_policy?: RawSecretPolicy | undefined;
  /** How far the first sync looks back. */
  backfill_days?: number | undefined;
  scan_owner?: string | undefined;

  triage(record: MessageRecord, mode: IntakeMode): TriageVerdict | Promise<TriageVerdict>;
  /**
   * Sets in motion what a new mail's verdict asks for, and answers the desk that took the mail, if one did. After a crash or a
   * throw it gets the mail again, and must then do nothing twice and answer the same desk.
   */
  handOver?(mail: HandOver): Promise<DeskRoute | undefined>;
  /** Every mail of every folder, our own too, once it is stored and before it is sorted. `met_again`: it may have been told before. */
  on_stored?(record: MessageRecord, mode: IntakeMode & { met_again: boolean }): void | Promise<void>;
  on_mailbox_action?: (record: MailboxActionRecord) => void;
  on_folder_fault?: (report: FolderFaultReport) => void;
  on_error?: (error: unknown) => void;
}
