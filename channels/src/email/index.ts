export {
  type EmailAdapterOptions,
  type HandlerOutcome,
  type MailHandler,
  outcomeOf,
} from "./adapter/adapter-options.ts";
export { DEFAULT_INTERVAL_MS, EmailChannelAdapter } from "./adapter/email-channel-adapter.ts";
export type { SubChannel, SubChannelClassifier, SubChannelHints } from "./adapter/inbound-mail.ts";
export type { OutgoingMail, SendOutcome } from "./adapter/send-once.ts";
export { type DecisionLink, decisionLinks, flatten, type MailedCard, renderApprovalEmail } from "./approval-mail.ts";
export { type FolderFaultReport, POISON_MESSAGE_MAX_ATTEMPTS } from "./folder-scan.ts";
export type { ImapConfig } from "./imap/imap-client.ts";
export { DEFAULT_SENT_FOLDERS, ImapMailSource } from "./imap/imap-mail-source.ts";
export { asRawEmail, type FolderInfo, type MailHealth, type MailSource, type RawEmail } from "./mail-source.ts";
export { isHistorical, type MailboxActionRecord, type MailboxPolicy } from "./mailbox-actions.ts";
export type { Mailer, MailerAnswer, MailerRequest, OutgoingAttachment, SenderMismatch } from "./mailer.ts";
export { decodeEntities, pickBodyText, stripQuotedTail } from "./parsing/body-text.ts";
export { normalize8bitHeaders } from "./parsing/header-charset.ts";
export { type MailOrigin, mailOriginOf, mailOriginOfRaw } from "./parsing/mail-origin.ts";
export { mailRecordId, recordOfMail } from "./parsing/mail-record.ts";
export { type Mail, parseMail } from "./parsing/parse-mail.ts";
export { rawEmailOfRecord } from "./parsing/raw-copy.ts";
export { type CredentialSource, type PasswordPurpose, readPassword } from "./password.ts";
export { detectMailbox, type MailboxDetection, matchPresetByMx, type MxRecord } from "./providers/detect-mailbox.ts";
export { classifyMailFailure, type MailFailureReason } from "./providers/login-failures.ts";
export { createMailProbe, type MailProbe, type MailProbeResult } from "./providers/mail-probe.ts";
export { MAILBOX_PRESETS, type MailboxPreset } from "./providers/mailbox-presets.ts";
export { DEFAULT_SCAN_LEASE_MS } from "./scan-lease.ts";
export { classifySendFailure } from "./smtp/send-failure.ts";
export { SmtpMailer } from "./smtp/smtp-mailer.ts";
export type { SmtpConfig } from "./smtp/smtp-transport.ts";
export { DEFAULT_BACKFILL_DAYS } from "./sync/backfills.ts";
export { MailboxSync, syncKeyOf } from "./sync/mailbox-sync.ts";
export {
  DEFAULT_SYNC_FOLDER_KINDS,
  folderKindOfSpecialUse,
  listSyncFolders,
  mailboxFoldersFrom,
  type SyncFolders,
} from "./sync/sync-folders.ts";
export type { HandOver, IntakeMode, MailboxSyncOptions, SyncAccount, SyncReport } from "./sync/sync-options.ts";
export { TRIAGE_RETRY_BACKOFF_MS, TRIAGE_RETRY_MAX_ATTEMPTS } from "./sync/triage-retries.ts";
export { MailThreads } from "./threads/mail-threads.ts";
export {
  buildReplyHeaders,
  displayNameOfFrom,
  formatFromHeader,
  normalizeMessageId,
  normalizeSubject,
  type ReplyHeaders,
  replySubject,
} from "./threads/reply-headers.ts";
export { MemoryThreadStore, type ThreadRecord } from "./threads/thread-store.ts";
