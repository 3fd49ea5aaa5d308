export {
  fetchMessage,
  GMAIL_ACTIONS,
  type GmailAction,
  type GmailMessage,
  type GmailRun,
  listMessages,
} from "./actions.ts";
export { GmailConnectorMailer, type GmailMailerOptions } from "./gmail-mailer.ts";
export { GMAIL_RESCAN_WINDOW_MS, GmailConnectorMailSource, type GmailSourceOptions } from "./gmail-source.ts";
export { gmailLabelId, type GmailMovePlan, gmailMovePlan, SYSTEM_LABELS } from "./labels.ts";
export { GmailMailboxState, GmailThreadIndex, gmailUid } from "./mailbox-state.ts";
export { gmailSearch } from "./search.ts";
export { SEND_AS_HOWTO, sendAsRefusal, type SendAsStatus } from "./send-as.ts";
export {
  MemorySpamScanLedger,
  type RescueKind,
  spamKindOfTriage,
  type SpamRuleVerdict,
  spamRuleVerdict,
  type SpamSummary,
} from "./spam-rescue.ts";
