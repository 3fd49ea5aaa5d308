import type { MailSource, RawEmail } from "./mail-source.ts";

export interface MailboxActionRecord {
  account: string;
  /** "observe": the mail was left where it is, for the `reason`. */
  action: "archive" | "observe";
  status: "completed" | "failed";
  from_folder: string;
  to_folder?: string;
  uid: number;
  reason?: string;
  detail?: string;
}

/** What the app may do in a mailbox, and from when. */
export interface MailboxPolicy {
  /** Nothing is moved or flagged. */
  shadow_mode?: boolean | undefined;
  connected_at?: string | undefined;
}

/** Whether the mail was there before the mailbox was connected. Internal dates have whole seconds, so that second counts as new. */
export function isHistorical({ internal_date }: RawEmail, { connected_at }: MailboxPolicy): boolean {
  if (internal_date === undefined || connected_at === undefined) return false;
  return Date.parse(internal_date) < Math.floor(Date.parse(connected_at) / 1000) * 1000;
}

/** Of a folder that exists in another letter case, that spelling: a server that tells cases apart would get a second one. */
export function existingSpelling(configured: string, listed: readonly string[]): string {
  if (listed.includes(configured)) return configured;
  return listed.find((path) => path.toLowerCase() === configured.toLowerCase()) ?? configured;
}

export function observation(account: string, { mailbox, uid }: RawEmail, reason: string): MailboxActionRecord {
  return { account, action: "observe", status: "completed", from_folder: mailbox, uid, reason };
}

/** Moves a mail that a desk took. A refusal is no failure of the mail: it only stays where it was. */
export async function archiveMail(
  source: MailSource,
  { mailbox, uid }: RawEmail,
  { account, to_folder, mark_read }: { account: string; to_folder: string; mark_read: boolean },
): Promise<MailboxActionRecord> {
  const record = { account, action: "archive", from_folder: mailbox, to_folder, uid } as const;
  if (await source.archive(uid, to_folder, mark_read)) return { ...record, status: "completed" };
  return { ...record, status: "failed", reason: "move_refused" };
}
