export { isMarketplaceRelayAddress, maskAmazonRelayAddress, systemDomainTldOf } from "./amazon/addresses.ts";
export {
  AMAZON_MESSAGE_ACTIONS,
  type AmazonChannelMeta,
  type AmazonDetection,
  type AmazonHints,
  buildAmazonChannelMeta,
  describeAmazonDetection,
  detectAmazonChannel,
  isAmazonNotice,
} from "./amazon/detection.ts";
export { type AmazonMessageType, type FingerprintMatch } from "./amazon/fingerprints.ts";
export { type AmazonVerdict, buildAmazonRewriteInstruction, evaluateAmazonOutbound } from "./amazon/outbound.ts";
export type { AmazonAttachment, AmazonDraft, AmazonViolation } from "./amazon/outbound-draft.ts";
export type { MessageClassification, MessageEntities, Urgency } from "./classification.ts";
export { emailAnswerPrompt, type MailQuestion, QUESTION_CHARS } from "./replies/answer-prompt.ts";
export { type AutoReplyCase, type AutoReplyRefusal, emailAutoReplyGate } from "./replies/auto-reply-gate.ts";
export { composeEmailReply, type ReplyParts } from "./replies/compose-reply.ts";
export { cleanInboundForDraft, type StrippedMail, stripQuotedEmailParts } from "./replies/quoted-parts.ts";
export { strayClaims } from "./replies/stray-claims.ts";
export { type RefundReply, type RepliedOrder, renderReplyBody, replySubject } from "./replies/refund-reply.ts";
export { type Amount, extractAmount } from "./signals/amounts.ts";
export { localDayKey } from "./signals/local-day.ts";
export { evaluateManualReview, type ManualReview } from "./signals/manual-review.ts";
export {
  classifyText,
  extractEntitiesIn,
  inboundText,
  type LexiconVerdict,
  lexiconVerdict,
  refundIntents,
  urgencyOf,
} from "./signals/message-signals.ts";
export { parseVisionReply, type VisionReview, type VisionSource } from "./signals/vision-review.ts";
export { findOrderReference } from "../text/order-reference.ts";
