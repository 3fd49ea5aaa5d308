export { CLAIM_STATES, type ClaimState, currentDestination, type Intake, intakeOf, pendingRouteOf } from "./claims.ts";
export { AGENT_FOLDERS, type FolderKind, folderKindOf, folderPathFor } from "./folders.ts";
export {
  addBusinessDays,
  localDayStart,
  nextBusinessMorning,
  shiftWall,
  type TimeZone,
} from "./follow-up/business-days.ts";
export { type FollowUpDue, followUpDue, type FollowUpDueInput } from "./follow-up/due.ts";
export { type NudgeInput, nudgeTemplate } from "./follow-up/nudge.ts";
export {
  bareMessageId,
  INBOUND_BODY_CHARS,
  inboundDigest,
  type InboundDigestInput,
  locateInbound,
  MESSAGE_READ_CHARS,
  type MessagePage,
  messageRef,
  readMessageText,
} from "./intake/inbound-digest.ts";
export { addressesOf, triageHeaders } from "./intake/mail-fields.ts";
export {
  DESK_ROUTES,
  type DeskRoute,
  isDeskRoute,
  isMessageKind,
  isNoticeKind,
  KIND_ZH,
  kindOfLabels,
  kindOfLegacy,
  kindOfRoute,
  MESSAGE_KINDS,
  type MessageKind,
  type MessageRoute,
  NOTICE_KINDS,
  POSITION_OF_ROUTE,
  positionForKind,
} from "./kinds.ts";
export { BUILTIN_LABEL_ORDER, type MessageLabel } from "./labels.ts";
export { inlineCidImages, sniffImageType } from "./media/embedded-images.ts";
export { MAIL_TEXT_MAX_CHARS, type MailMedia, mailMediaOf, MESSAGE_MEDIA_VERSION } from "./media/mail-media.ts";
export {
  checkUrl,
  type InlinedImages,
  inlineRemoteImages,
  type LoadedImage,
  restoreRemoteImages,
} from "./media/remote-images.ts";
export {
  needsMediaReparse,
  REPARSE_WINDOW_DAYS,
  type ReparseDeps,
  reparseMessageMedia,
  type ReparseReport,
} from "./media/reparse.ts";
export { cutMailHtml, sanitizeMailHtml } from "./media/sanitize.ts";
export {
  isOwnMessage,
  type MessageAddress,
  type MessageAttachment,
  type MessageFlags,
  type MessageHandling,
  type MessagePriority,
  type MessageRecord,
  type MessageSource,
  messageTime,
  oldestFirst,
  type RuleHit,
  type TriageFailure,
  type TriageVerdict,
} from "./message.ts";
export { matchesQuery, matchesText, type MessageQuery } from "./query.ts";
export {
  bindSink,
  cleanAction,
  cleanCondition,
  cleanWhen,
  defaultRuleName,
  sanitizeRuleDraft,
} from "./rules/cleaning.ts";
export {
  aiRulePrompts,
  evaluateRule,
  hasAiCondition,
  MESSAGE_RULE_AI_SOFT_FLOOR,
  needsAi,
  parseRuleHits,
  ruleHitsOf,
  type RulePrompt,
  staticTruth,
} from "./rules/evaluation.ts";
export {
  MESSAGE_RULE_TRIAL_DAYS,
  recordMessageRuleHit,
  recordSenderRuleHit,
  SENDER_RULE_HIT_WINDOW_DAYS,
} from "./rules/hit-counts.ts";
export {
  actionsOfVerdict,
  type FiredAction,
  type FiredRule,
  firedRules,
  resolveRuleActions,
  ruleConsumesSummary,
  type RuleResolution,
} from "./rules/resolution.ts";
export {
  activeRules,
  type DestinationAction,
  DIGEST_SYSTEM_RULE_ID,
  MESSAGE_RULE_ACTION_TYPES,
  type MessageRule,
  type RecordAction,
  type RuleAction,
  type RuleCondition,
  type RuleContext,
  type RuleDraft,
  type RuleMail,
  ruleMailOf,
  type RuleScope,
  ruleSentences,
  type RuleWhen,
} from "./rules/rule.ts";
export {
  type DeletedSenderRule,
  matchSenderRule,
  normalizeSenderPattern,
  senderMatches,
  type SenderRule,
} from "./rules/senders.ts";
export { actionZh, conditionZh, whenZh } from "./rules/wording.ts";
export { MemoryMessageStore, type MessageStore, SqliteMessageStore } from "./store/message-store.ts";
export type {
  ComposeInput,
  DigestLine,
  FolderSummary,
  HeldSend,
  MessageDraft,
  TriageCorrection,
} from "./store/records.ts";
export {
  detachSandboxMessages,
  type KeepReason,
  type PruneInput,
  pruneMessageStore,
  type PruneReport,
  SANDBOX_MAILBOX,
  type SandboxDetachReport,
} from "./store/upkeep.ts";
export { suggestFor, type Suggestion } from "./suggestion.ts";
export { type AiHand, type MessageThread, threadOf } from "./thread.ts";
export { type TriageContext, type TriageInput, triageInputOf } from "./triage/input.ts";
export { type Bounce, bounceOf, isAutomatedMail, isMachineMail, systemMailOf } from "./triage/machine-mail.ts";
export {
  type ClassifyInput,
  MODEL_BODY_LIMIT,
  modelVerdict,
  TRIAGE_CONFIDENCE_FLOOR,
  type TriageModel,
} from "./triage/model-verdict.ts";
export { kindOfWords } from "./triage/rule-verdicts.ts";
export {
  CHATTER_RULE_IDS,
  chatterFlat,
  type ChatterMessage,
  groupAskKeyword,
  screenChatter,
  type Screened,
  screenGroupText,
  screenMachineMail,
  type ScreenRule,
} from "./triage/screens.ts";
export { triageMessage } from "./triage/triage.ts";
