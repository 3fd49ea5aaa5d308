import type { FolderKind } from "./folders.ts";
import type { MessageKind, MessageRoute } from "./kinds.ts";

export type MessageSource = "email" | "chat" | "dm";

export interface MessageAddress {
  email: string;
  name?: string;
  /** The name on a social platform. */
  handle?: string;
}

export interface MessageAttachment {
  id: string;
  name: string;
  mime: string;
  /** In bytes. */
  size: number;
  /** Where the raw store has its content. */
  ref?: string;
  /** Shown inside the HTML. The rules don't count it as an attachment. */
  inline?: boolean;
}

export interface MessageFlags {
  read: boolean;
  starred: boolean;
  answered: boolean;
  draft: boolean;
}

export type MessagePriority = "high" | "normal" | "low";

export interface RuleHit {
  rule_id: string;
  by: "static" | "ai";
  confidence?: number;
}

export interface TriageVerdict {
  route: MessageRoute;
  /** The desk that was wanted with too little confidence to move the message. */
  suggested_route?: MessageRoute;
  labels: string[];
  needs_reply: boolean;
  priority: MessagePriority;
  summary: string;
  confidence: number;
  /** "fallback": by words alone, since the model was halted, missing or failed. */
  by: "model" | "rule" | "user" | "fallback";
  /** Shown to people. */
  reasons: string[];
  at: string;
  kind?: MessageKind;
  kind_by?: "model" | "user" | "sender_rule" | "rule";
  kind_confidence?: number;
  suggested_position?: string;
  rule_hits?: RuleHit[];
}

export interface TriageFailure {
  attempts: number;
  last_error: string;
  last_at: string;
  /** Absent once it was given up. */
  next_at?: string;
  gave_up?: boolean;
  historical?: boolean;
}

/** Who took a message. */
export interface MessageHandling {
  as: "position" | "notice" | "me";
  position_id?: string;
  matter_id?: string;
  by: string;
  at: string;
  /** The hand-off was the model's guess. */
  by_ai?: boolean;
}

/** A mail, a message left in the site chat, or a social direct message, as the inbox keeps it. */
export interface MessageRecord {
  id: string;
  workspace_id: string;
  /** Absent means "email". */
  source?: MessageSource;
  /** The address of the mailbox; "chat" for the site chat. */
  account: string;
  folder: string;
  folder_kind: FolderKind;
  thread_id: string;
  /** The mail's Message-ID. */
  message_id?: string;
  uid?: number;
  references: string[];
  /** The few headers that triage reads, by their names in lower case. */
  headers: Record<string, string>;
  from: MessageAddress;
  to: MessageAddress[];
  cc: MessageAddress[];
  bcc: MessageAddress[];
  subject: string;
  snippet: string;
  text: string;
  /** Sanitised, with its remote images held back. */
  html?: string;
  has_remote_images: boolean;
  attachments: MessageAttachment[];
  /** Where the raw store has the source. */
  raw_ref?: string;
  /** The message's own date, by which the store orders. */
  date: string;
  received_at: string;
  flags: MessageFlags;
  labels: string[];
  route: MessageRoute;
  triage?: TriageVerdict;
  triage_failure?: TriageFailure;
  handled?: MessageHandling;
  linked?: { type: "matter"; id: string };
  dm_meta?: Record<string, string | number | boolean>;
  injection_suspected?: { signals: string[] };
  /** The version of the media handling that made `html`, `text` and `attachments`. Absent means 1. */
  media_v?: number;
}

/** Whether the brand wrote it. */
export function isOwnMessage({ folder_kind, from, account }: MessageRecord): boolean {
  if (folder_kind === "sent" || folder_kind === "drafts") return true;
  return from.email.trim().toLowerCase() === account.trim().toLowerCase();
}

/** A message whose date can't be read stands where it came in. */
export function messageTime({ date, received_at }: Pick<MessageRecord, "date" | "received_at">): number {
  return [date, received_at].map(Date.parse).find(Number.isFinite) ?? 0;
}

export function oldestFirst(records: readonly MessageRecord[]): MessageRecord[] {
  return records.toSorted((a, b) => messageTime(a) - messageTime(b));
}
