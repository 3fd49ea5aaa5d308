import type { FolderKind } from "../folders.ts";
import type { MessageAddress, MessageAttachment } from "../message.ts";

export interface FolderSummary {
  path: string;
  kind: FolderKind;
  account: string;
  unread: number;
  total: number;
}

export interface MessageDraft {
  id: string;
  workspace_id: string;
  account: string;
  thread_id?: string;
  in_reply_to?: string;
  to: MessageAddress[];
  cc: MessageAddress[];
  bcc: MessageAddress[];
  subject: string;
  text: string;
  attachments: MessageAttachment[];
  updated_at: string;
}

/** A mail as a person hands it in. */
export interface ComposeInput {
  account?: string;
  to?: MessageAddress[];
  cc?: MessageAddress[];
  bcc?: MessageAddress[];
  subject?: string;
  text?: string;
  thread_id?: string;
  in_reply_to?: string;
  draft_id?: string;
  /** `data` is Base64. */
  attachments?: { name: string; data: string }[];
}

/** A send that waits out its undo window. */
export interface HeldSend {
  id: string;
  workspace_id: string;
  person_id: string;
  created_at: string;
  release_at: string;
  window_ms: number;
  state: "queued" | "sending" | "failed";
  error?: string;
  input: ComposeInput;
  /** The mailbox that a written mail leaves from, as it was settled at the click. */
  account?: string;
  /** Releasing it applies this card. `input` is then only what the person is shown. */
  card?: { approval_item_id: string; tool: string; run_id: string; matter_id?: string; reason: string };
}

/** A person put right what triage had decided. */
export interface TriageCorrection {
  id: string;
  message_id: string;
  sender_domain: string;
  at: string;
  field: string;
  from?: string;
  to: string;
  /** A sender rule was written from it. */
  remembered: boolean;
  by: string;
}

/** A rule put a message into the digest of a day. */
export interface DigestLine {
  /** The store's id of the message. */
  message_id: string;
  rule_id: string;
  /** The brand's local day, such as "2026-03-01". */
  day: string;
}
