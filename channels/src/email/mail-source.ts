import { isRecord } from "@quorvane-ai/kiv-util-values";
import { ChannelError } from "../delivery/channel-error.ts";

export const INBOX = "INBOX";
export const SEEN = "\\Seen";
export const DEFAULT_MAIL_BATCH = 50;

export interface RawEmail {
  /** In its folder; 0 when unknown. */
  uid: number;
  mailbox: string;
  /** The whole message decoded as UTF-8, which loses text in any other charset. */
  source: string;
  /** The message exactly as received. Parsing uses these. */
  bytes?: Uint8Array;
  /** When the server received the mail. */
  internal_date?: string;
  flags?: string[];
}

export interface FolderInfo {
  path: string;
  /** Such as "\Sent". */
  special_use?: string;
}

export interface MailHealth {
  ok: boolean;
  detail?: string;
}

export interface FolderStart {
  uid_validity: number;
  last_uid: number;
  /** No mail lies above `last_uid`. */
  at_end: boolean;
}

/** Reads one folder of a mailbox. Only the reads and the search throw; all else answers 0, false or an empty list. */
export interface MailSource {
  /** The mails above the UID, in rising order. Only an empty answer says that there are no more. */
  fetchSince(since_uid: number, limit?: number): Promise<RawEmail[]>;
  /** The newest `limit` mails received from `since` until just before `before`, in rising order. */
  fetchSinceDate?(since: string, limit: number, range?: { before?: string }): Promise<RawEmail[]>;
  /** Where a first read starts, so as to pass over mail that was received well before the time. */
  startAt?(time: string): Promise<FolderStart>;
  /** 0 when it can't be read. */
  uidValidity?(): Promise<number>;
  /** Moves the mail; a missing folder is created. */
  archive(uid: number, folder: string, mark_read: boolean): Promise<boolean>;
  appendMessage?(
    folder: string,
    raw: string | Uint8Array,
    options?: { seen?: boolean; date?: string },
  ): Promise<boolean>;
  markRead?(uid: number): Promise<boolean>;
  listFolders?(): Promise<string[]>;
  listFolderInfo?(): Promise<FolderInfo[]>;
  /** The folder that holds the mail. A hit proves that it was sent; no hit proves nothing. */
  findMessageId(message_id: string, folders?: readonly string[]): Promise<string | undefined>;
  health(): Promise<MailHealth>;
}

export function asRawEmail(value: unknown): RawEmail {
  if (!isRecord(value)) throw new ChannelError("invalid_input", "入站原始载荷必须是对象");
  const { uid, mailbox, source, bytes, internal_date } = value;
  if (typeof source !== "string" || source === "")
    throw new ChannelError("invalid_input", "入站邮件缺原始 MIME（source）");
  return {
    uid: typeof uid === "number" && Number.isFinite(uid) ? uid : 0,
    mailbox: typeof mailbox === "string" ? mailbox : INBOX,
    source,
    ...(bytes instanceof Uint8Array && { bytes }),
    ...(typeof internal_date === "string" && { internal_date }),
  };
}

export function bytesOfMail({ bytes, source }: Pick<RawEmail, "bytes" | "source">): Buffer {
  return bytes ? Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength) : Buffer.from(source);
}
