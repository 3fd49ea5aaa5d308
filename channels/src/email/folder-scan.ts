import { setImmediate as nextTurn } from "node:timers/promises";
import { cutText } from "@plenvaro/contracts/cut-text";
import type { FolderFault, MailboxCursor, MailboxStateStore } from "../delivery/stores/mailbox-state.ts";
import { failureText } from "./failure-text.ts";
import { DEFAULT_MAIL_BATCH, type MailSource, type RawEmail } from "./mail-source.ts";
import type { ScanLease } from "./scan-lease.ts";

export const POISON_MESSAGE_MAX_ATTEMPTS = 3;
const ERROR_CHARS = 500;
/** Every batch costs a login, so a backlog is read in larger ones, each while the one before is handled. */
const BACKLOG_BATCH = 500;

export interface RecordedFault {
  /** The mail is set aside for good, and a person should hear of it. */
  quarantined: boolean;
  fault: FolderFault;
}

export interface FolderFaultReport extends RecordedFault {
  /** The mailbox's address. */
  account: string;
}

export interface FolderScan {
  state: MailboxStateStore;
  /** Its key is also that of the cursor and the fault. */
  lease: ScanLease;
  folder: string;
  source: MailSource;
  at: string;
  /** The first scan of a folder need not read what was received before this time. */
  first_since?: string | undefined;
  /** Sees each batch before its mails are handled one by one. */
  beforeBatch?: (mails: RawEmail[]) => Promise<void>;
  /** Called before the cursor moves past a batch. */
  afterBatch?: () => void;
  /** May get a mail again: after a crash, after the folder was rebuilt, and while a mail before it fails. */
  handle(raw: RawEmail): Promise<void>;
  /** Called before a rebuilt folder is read again. */
  onRebuilt?: () => void;
  onError(error: unknown): void;
  onFault(recorded: RecordedFault): void;
}

export function recordFault(
  prior: FolderFault | undefined,
  { folder, uid, error, at }: { folder: string; uid: number; error: string; at: string },
): RecordedFault {
  const fail_count = prior?.failed_uid === uid ? prior.fail_count + 1 : 1;
  const quarantined = fail_count >= POISON_MESSAGE_MAX_ATTEMPTS;
  const skipped_uids = [...new Set([...(prior?.skipped_uids ?? []), ...(quarantined ? [uid] : [])])];
  const last_error = cutText(error, ERROR_CHARS);
  return { quarantined, fault: { folder, failed_uid: uid, fail_count, last_error, last_failed_at: at, skipped_uids } };
}

/**
 * Hands over a folder's mail above the cursor, and answers how many were taken. A failing mail holds the cursor, but not the
 * mail behind it. Only a round's first failure is counted: two that took turns in the one fault row would never reach the limit.
 */
export async function scanFolder(scan: FolderScan): Promise<number> {
  const { state, lease, folder, source } = scan;
  const { at_end, ...cursor } = await cursorOf(scan);
  if (at_end) return 0;
  const prior = state.fault(lease.key, folder);
  const skipped = new Set(prior?.skipped_uids);
  let taken = 0;
  let counted = false;
  let held = false;

  for await (const fetched of batchesAbove(source, cursor.last_uid)) {
    const batch = fetched.map((raw) => ({ ...raw, mailbox: folder }));
    await scan.beforeBatch?.(batch.filter(({ uid }) => !skipped.has(uid)));
    for (const raw of batch) {
      // A handler need not wait for anything, and would then hold up all requests and the read ahead for the whole batch.
      await nextTurn();
      lease.renew();
      try {
        if (!skipped.has(raw.uid)) {
          await scan.handle(raw);
          taken++;
          if (raw.uid === prior?.failed_uid) forgive(scan, raw.uid);
        }
      } catch (error) {
        scan.onError(error);
        if (counted || !countFailure(scan, raw.uid, error).quarantined) {
          held = true;
          cursor.last_uid = Math.min(cursor.last_uid, raw.uid - 1);
        }
        counted = true;
      }
      if (!held) cursor.last_uid = Math.max(cursor.last_uid, raw.uid);
    }
    scan.afterBatch?.();
    state.setCursor(lease.key, cursor);
  }
  return taken;
}

async function cursorOf(scan: FolderScan): Promise<MailboxCursor & { at_end?: boolean }> {
  const { state, lease, folder, source, first_since } = scan;
  const stored = state.cursor(lease.key, folder);
  if (!stored && first_since && source.startAt) {
    const { at_end, ...start } = await source.startAt(first_since);
    state.resetCursor(lease.key, { folder, ...start });
    return { folder, ...start, at_end };
  }

  const uid_validity = (await source.uidValidity?.()) ?? 0;
  if (stored && (uid_validity === 0 || uid_validity === stored.uid_validity)) return stored;

  if (stored) scan.onRebuilt?.();
  // A rebuilt folder is read whole, so that every stored mail learns its new UID.
  const cursor = { folder, uid_validity, last_uid: 0 };
  state.resetCursor(lease.key, cursor);
  return cursor;
}

async function* batchesAbove(source: MailSource, uid: number): AsyncGenerator<RawEmail[]> {
  let above = uid;
  let batch = await source.fetchSince(above);
  for (let last = batch.at(-1); last && last.uid > above; last = batch.at(-1)) {
    above = last.uid;
    const ahead = batch.length >= DEFAULT_MAIL_BATCH ? source.fetchSince(above, BACKLOG_BATCH) : undefined;
    // A failure of the read ahead is thrown below, or matters no more because the round has ended.
    ahead?.catch(() => {});
    yield batch;
    batch = await (ahead ?? source.fetchSince(above));
  }
  // Gmail also gives mail below the cursor, which arrived late or was moved here.
  if (batch.length > 0) yield batch;
}

function countFailure(scan: FolderScan, uid: number, error: unknown): RecordedFault {
  const { state, lease, folder, at } = scan;
  const recorded = recordFault(state.fault(lease.key, folder), { folder, uid, error: failureText(error), at });
  state.setFault(lease.key, recorded.fault);
  scan.onFault(recorded);
  return recorded;
}

/** The mail went through after all. What was set aside before stays so. */
function forgive({ state, lease, folder }: FolderScan, uid: number): void {
  const fault = state.fault(lease.key, folder);
  if (fault?.failed_uid !== uid) return;
  if (fault.skipped_uids.length === 0) state.clearFault(lease.key, folder);
  else state.setFault(lease.key, { ...fault, fail_count: 0 });
}
