export { distinctCandidates, knowledgeCandidates } from "./candidates/build-candidate.ts";
export { deidentify } from "./candidates/deidentify.ts";
export { type DraftContext, type FactCardDraft, toFactCardDraft } from "./candidates/fact-card.ts";
export { clusterHistory, type HistoryCluster, type HistoryPair, type HistoryPlan } from "./history/clusters.ts";
export { type HistoryMail, isBulkMail, stripQuoted } from "./history/own-words.ts";
export {
  historyCandidate,
  type HistoryPrompt,
  historyPrompt,
  type HistorySummary,
  parseHistorySummary,
} from "./history/summaries.ts";
export type { CandidateInput, KnowledgeCandidate, Stage } from "./knowledge-candidate.ts";
export { parseShadowEval, type ShadowEvaluation, shadowEvalPrompt, type ShadowVerdict } from "./shadow/evaluation.ts";
export { knowledgeIntentOf, mapIntentToCategory } from "./shadow/intents.ts";
export {
  type DistilledItem,
  type FailureGroup,
  groupShadowFailures,
  parseShadowDistilled,
  type ShadowCandidate,
  shadowCandidatesFrom,
  type ShadowFailure,
  shadowLessonsPrompt,
} from "./shadow/lessons.ts";
export {
  isSameSite,
  MAX_SITE_PAGES,
  normalizeSiteUrl,
  planSitePages,
  sameSiteLinks,
  sitemapLocs,
} from "./site/addresses.ts";
export { parseSiteItems, siteCandidate, type SiteItem, siteItemsPrompt } from "./site/items.ts";
export { stageQuestionPrompt } from "./stage-question.ts";
