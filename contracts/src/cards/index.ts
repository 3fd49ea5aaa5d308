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
export { type ExecutionOutcome, executionOutcomeOf, NOT_WIRED_ERROR_PREFIX } from "./execution-outcome.ts";
export { CARD_OUTCOME_STATES, type CardOutcome, isCardOutcome } from "./past-cards.ts";
export { composeTagKey } from "./tag-key.ts";
