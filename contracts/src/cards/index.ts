export {
  CARD_EXPIRY_BUILTIN,
  type CardExpiryFacts,
  type CardExpirySettings,
  cardExpiryText,
  type CardLifetime,
  customCardExpiryDays,
  effectiveExpiresAt,
  hasRealDeadline,
  isQueueCard,
} from "./card-expiry.ts";
export { CARD_NOTICES, type NoticeForms, type NoticeRow, noticeRowOf, type NoticeTable } from "./card-notices.ts";
export { type CardContent, type ChangeReference, changeReferenceOf, membersOf, textOf } from "./card-payload.ts";
export { type ExecutionOutcome, executionOutcomeOf, NOT_WIRED_ERROR_PREFIX } from "./execution-outcome.ts";
export { CARD_OUTCOME_STATES, type CardOutcome, isCardOutcome } from "./past-cards.ts";
export { composeTagKey } from "./tag-key.ts";
export {
  AUTONOMY_PROMOTION_CARD_KIND,
  type AutonomyPromotionPayload,
  isAutonomyPromotionPayload,
} from "./autonomy-promotion.ts";
export {
  createMemoryRoleRuleBackend,
  createRoleRuleBook,
  type RoleRuleBackend,
  type RoleRuleBook,
} from "./role-rule-book.ts";
export {
  approvedRuleText,
  INSTRUCTION_RULE_CARD_KIND,
  ROLE_RULE_MAX_CHARS,
  type RoleRule,
  roleRulesSection,
  type RuleCard,
  ruleFromCard,
} from "./role-rules.ts";
export { rindleSendFailure, type SendFailure, socialApiSendFailure } from "./send-failures.ts";
export {
  type RedditWriteFacts,
  redditWriteMayBeOut,
  RINDLE_UNCONFIRMED,
  SEND_STATE_LABELS,
  type SendState,
  sendStateOfRedditWrite,
  sendStateOfSocialPost,
  sendTimelineText,
  type SocialPostFacts,
} from "./send-states.ts";
