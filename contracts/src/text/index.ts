export { anyOf, inOrder } from "./any-of.ts";
export {
  type ImageMention,
  imageMentions,
  legacyAttachedAssets,
  saysNoSave,
  saysSaveToLibrary,
} from "./attached-images.ts";
export { hasCjk } from "./cjk.ts";
export { stripAttachmentClaims } from "./claims/attachment-claims.ts";
export { extractFigures } from "./claims/figures.ts";
export { returnDateOf } from "./claims/return-date.ts";
export {
  authorizationCheck,
  type AuthorizationInput,
  type AuthorizationResult,
  detectPaymentAccountChange,
  type PaymentAccountChange,
} from "./claims/risky-requests.ts";
export { type UnsourcedClaim, unsourcedClaims } from "./claims/unsourced-claims.ts";
export { cutCharacters, cutText, tailOfText } from "./cut-text.ts";
export { jsonInAnswer, jsonObjectInAnswer } from "./json-in-answer.ts";
export { colonIn, maskQuotations, ownLinesOf, withoutQuotations } from "./quotations.ts";
export {
  CATEGORY_WORDS,
  GAP_ASK_CATEGORIES,
  type GapAskCategory,
  normalizeAskCategory,
} from "./knowledge/ask-categories.ts";
export { type DraftGrounding, draftGroundingOf } from "./knowledge/draft-grounding.ts";
export { hasCommitment } from "./knowledge/has-commitment.ts";
export { type KnowledgeBatchReading, knowledgeBatchUnread, plainLinkKey } from "./knowledge/unread-sources.ts";
export { sanitizeLabel } from "./label.ts";
export { normalizedTextOf, numberOf, recordOf } from "./lenient.ts";
export { AMOUNT, isBesideCurrency } from "./money-words.ts";
export {
  checkOutwardText,
  outwardCheckResult,
  outwardProblems,
  type OutwardTextOptions,
  type OutwardTextResult,
} from "./outward/check.ts";
export { commitmentHits, commitmentKnown, KNOWN_CATEGORY_PREFIX, KNOWN_NUMBER_PREFIX } from "./outward/commitments.ts";
export { duplicateSentences, stem, tokens } from "./outward/duplicates.ts";
export { INTERNAL_KINDS, type InternalItem, type InternalKind, windowSpan } from "./outward/leaks.ts";
export { numberKey, numbersOf } from "./outward/numbers.ts";
export { withNumeralsInDigits } from "./outward/spelled-figures.ts";
export type { FenceViolation } from "./prompt/defusing.ts";
export { EXTERNAL_FENCE, fenceMailFields, type MailFields } from "./prompt/fence.ts";
export { detectPromptInjection, detectPromptInjectionIn, type InjectionResult } from "./prompt/injection.ts";
export { sanitizeExternal } from "./prompt/sanitize-external.ts";
export {
  type LocalParts,
  localParts,
  resolveTimeZone,
  TIME_CONTEXT_ID,
  type TimeContextItem,
  timeContextItem,
  timeContextText,
  volatileTail,
  type VolatileTailParts,
} from "./prompt/time-context.ts";
export { type ClaimKind, FORM_DRAFT_SAID, SAY_DO_RETRACTION } from "./say-do/claim-words.ts";
export {
  type ClaimHit,
  claimsIn,
  retractCardClaims,
  type SayDoMismatch,
  sayDoMismatches,
  spokenText,
  type ToolCallFacts,
} from "./say-do/claims.ts";
export { quotedFormText } from "./say-do/form-drafts.ts";
export { isReadOnlyToolName } from "./say-do/read-only-tools.ts";
export { outwardSentences, splitSentences } from "./sentences.ts";
