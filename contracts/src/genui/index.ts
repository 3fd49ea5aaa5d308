export { type GenuiAction, normalizeGenuiAction, parseGenuiAction } from "./actions.ts";
export {
  ANSWER_LIMITS,
  type AnswerComponent,
  genuiFencesToIm,
  splitAnswer,
  type SplitAnswer,
  validateAnswerComponent,
} from "./answer.ts";
export { type FilteredSpec, filterGenuiSpec } from "./filter.ts";
export { unlink } from "./links.ts";
export { genuiMediaTrust, normalizeGenuiHost } from "./media-trust.ts";
export { genuiNodes, splitGenuiQuickButtons, withoutGenuiButtons } from "./nodes.ts";
export { type GenuiChoice, genuiToPlainText, type PlainTextOptions } from "./plain-text.ts";
export { GENUI_REPLY_TAG, type GenuiReply, genuiReplyToText, splitGenuiReply } from "./reply.ts";
export { GENUI_LIMITS, type GenuiNode, type GenuiSpec } from "./spec.ts";
export { jsonSafe } from "./values.ts";
