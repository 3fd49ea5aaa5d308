export { CHAT_ANSWER_CITE_INSTRUCTION } from "./answers/answer-prompt.ts";
export { chatAnswerStubScript } from "./answers/demo-answer.ts";
export { type LearnedHold, matchLearnedHold } from "./answers/learned-holds.ts";
export { type AnswerSentence, parseChatAnswer, type ParsedChatAnswer } from "./answers/parsing.ts";
export {
  type AnswerScore,
  type AnswerSource,
  type AnswerToScore,
  scoreChatAutoAnswer,
  type SentenceVerdict,
} from "./answers/scoring.ts";
export { chatTokens } from "./answers/tokens.ts";
export { type ChatSource, formatChatSources } from "./chat-source.ts";
export { detectLanguage, type Language } from "./language.ts";
export {
  acceptChatTeaching,
  buildChatTeachingRequest,
  type ChatTeaching,
  containsInstructionLeak,
  type TeachingCandidate,
  type TeachingOutcome,
  type TeachingScope,
} from "./teaching.ts";
export {
  ASSIST_MID_REMINDER_THRESHOLD_SECONDS,
  CHAT_ASSIST_TIMEOUTS,
  type ChatAssist,
  type ChatAssistDecision,
  type ChatAssistSchedule,
  chatAssistSchedule,
  evaluateChatAssist,
  isVisitorPresent,
} from "./turns/assist.ts";
export { type ChatPack, chatPackOf, DEFAULT_CHAT_PACK } from "./turns/chat-pack.ts";
export { type ChatClassification, classifyChatTurn, matchesChatTerm } from "./turns/classification.ts";
export { currentTurn, type TranscriptMessage } from "./turns/current-turn.ts";
export { type ChatSayings, chatSayings } from "./turns/sayings.ts";
export {
  cleanSceneSentence,
  DEFAULT_CHAT_GREETING,
  type GreetingChoice,
  MAX_SCENE_GREETING_LENGTH,
  PRODUCT_NAME_PLACEHOLDER,
  resolveSceneGreetingDetail,
  sanitizeSceneGreetings,
  SCENE_GREETING_SCENES,
  type SceneGreetings,
  truncateGreeting,
} from "./widget/greetings.ts";
export {
  buildQuickIntentChips,
  type ChatOpening,
  MAX_QUICK_INTENTS,
  type QuickIntentChip,
  sanitizeChatOpening,
} from "./widget/opening.ts";
export { MAX_PAGE_URL_LENGTH, normalizePageUrl, normalizeStoredPageUrl, pathnameOf } from "./widget/page-address.ts";
export {
  buildTranscriptPageMarkers,
  formatPageContextSubtotal,
  type PageContext,
  sanitizePageContext,
} from "./widget/page-context.ts";
export { GOODS_PAGE_CONTEXT, inferPageType, isPageType, PAGE_TYPES, type PageType } from "./widget/page-types.ts";
export { isPublicEventType, type PublicEvent, sanitizePublicEvent } from "./widget/public-events.ts";
