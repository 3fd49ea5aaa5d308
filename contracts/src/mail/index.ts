export {
  gmailAccountKind,
  type GmailAccountKind,
  normalizeEmailAlias,
  normalizeMailAddress,
  PERSONAL_GMAIL_DOMAINS,
} from "./addresses.ts";
export { type AutoMail, type AutoMailInput, detectAutoMail, NOREPLY } from "./auto-mail.ts";
export { bounceHardness, type BounceHardness, type DsnFields, parseDsnFields } from "./bounces.ts";
export { opensQuotedMail } from "./quote-markers.ts";
export {
  DEFAULT_WARMUP,
  outreachQuota,
  type OutreachQuota,
  warmupCap,
  type WarmupCap,
  type WarmupInput,
  type WarmupPolicy,
} from "./sending-caps.ts";
export {
  REASON_RANK,
  recordSuppression,
  suppressedRecipients,
  type SuppressionEvent,
  suppressionHint,
  suppressionKey,
  type SuppressionReason,
  suppressionReasonText,
  type SuppressionRecord,
} from "./suppression.ts";
export { buildUnsubscribeHeaders, type UnsubscribeTargets } from "./unsubscribe-headers.ts";
export { FOLLOW_UP_NUDGE_FORM, isFollowUpNudgePayload } from "./follow-up.ts";
