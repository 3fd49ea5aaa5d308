import type { Clock } from "@plenvaro/core";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Outbox } from "../../delivery/outbox/outbox.ts";
import type { MailboxStateStore } from "../../delivery/stores/mailbox-state.ts";
import type { MessageStore } from "../../messages/store/message-store.ts";
import type { FolderFaultReport } from "../folder-scan.ts";
import type { MailSource, RawEmail } from "../mail-source.ts";
import type { MailboxActionRecord, MailboxPolicy } from "../mailbox-actions.ts";
import type { Mailer } from "../mailer.ts";
import type { RawCopyOptions } from "../parsing/raw-copy.ts";
import type { MemoryThreadStore } from "../threads/thread-store.ts";
import type { SubChannelClassifier } from "./inbound-mail.ts";

export interface EmailAdapterOptions extends RawCopyOptions {
  /** With a `sleep` of its own, the clock paces the receive loop. */
  clock: Clock & { sleep?(ms: number): Promise<void> };
  address: string;
  display_name?: string | undefined;
  /** The name in the From header, before `display_name`. */
  sender_name?: string | undefined;
  /** An alias to send as. */
  send_as?: string | undefined;
  source?: MailSource | undefined;
  mailer?: Mailer | undefined;
  /** Every send goes through it. */
  outbox?: Outbox | undefined;
  /** With it, an event has the thread id and the raw copy of the stored mail. */
  messages?: MessageStore | undefined;
  threads?: MemoryThreadStore | undefined;
  classify_sub_channel?: SubChannelClassifier | undefined;

  /** The folder that `source` reads; "INBOX" when absent. */
  mailbox?: string | undefined;
  /** Without it the cursor lasts as long as the adapter. */
  mailbox_state?: MailboxStateStore | undefined;
  scan_owner?: string | undefined;
  scan_lease_ms?: number | undefined;
  /** The pause between two rounds of the adapter's own loop. */
  interval_ms?: number | undefined;
  /** Historical mail is not handed over. */
  support_mailbox?: MailboxPolicy | undefined;
  /** Where mail goes that was taken in as support mail. */
  archive_folder?: string | undefined;
  /** True when absent. */
  archive_mark_read?: boolean | undefined;
  sent_archive_folder?: string | undefined;
  /** False switches the copies of sent mail off. */
  sent_archive_enabled?: boolean | undefined;

  on_error?: ((error: unknown) => void) | undefined;
  on_mailbox_action?: ((record: MailboxActionRecord) => void) | undefined;
  on_folder_fault?: ((report: FolderFaultReport) => void) | undefined;
}

export interface HandlerOutcome {
  /** Whether it was taken in as support mail. */
  support: boolean;
  skip?: "handoff_refused" | "owned_elsewhere";
}

/** Answers a `HandlerOutcome`. When it throws, the mail is offered again in the next round. */
export type MailHandler = (raw: RawEmail) => unknown;

export function outcomeOf(value: unknown): HandlerOutcome | undefined {
  if (!isRecord(value) || typeof value.support !== "boolean") return undefined;
  const { support, skip } = value;
  return skip === "handoff_refused" || skip === "owned_elsewhere" ? { support, skip } : { support };
}
