export type { AnsweredPolicy, BoundaryAnswer, SupportBoundary } from "./boundary.ts";
export {
  answerBoundary,
  answeredBoundariesBlock,
  type AnswerCheck,
  type AnswerContext,
  type BoundaryCase,
  boundaryTriggered,
  MAX_CUSTOM_ANSWER_CHARS,
  validateBoundaryAnswer,
} from "./boundaries/answers.ts";
export { type ChangeGateResult, gateChange } from "./boundaries/change-gate.ts";
export { detectAnsweredBoundaries, type ImportedMaterial } from "./boundaries/imported-answers.ts";
export {
  aiQuestionRequest,
  type ApprovalRequest,
  type AskContext,
  knowledgeUpdateRequest,
  type PolicyQuestion,
  policyQuestionRequest,
} from "./boundaries/questions.ts";
export {
  type KnowledgeHit,
  resolveReturnWindow,
  type ReturnWindow,
  returnWindowPolicy,
} from "./boundaries/refund-window.ts";
export { SUPPORT_BOUNDARIES } from "./boundaries/registry.ts";
export { packWithContent } from "./fill-pack.ts";
export { getVerticalPack } from "./get-vertical-pack.ts";
export type {
  ChangeGate,
  ChatPlan,
  ChatRules,
  ClassifierRule,
  DraftTemplate,
  DraftTexts,
  EmailRules,
  PackIntents,
  Persona,
  RiskLevel,
  TriageLexicon,
  TriageRule,
  Vertical,
  VerticalPack,
} from "./vertical-pack.ts";
export { evaluateLeakGuard, LEAK_REWRITE_INSTRUCTION, type LeakVerdict } from "./leak-guard.ts";
export { selectCustomerFacingTotal } from "./orders/customer-total.ts";
export {
  buildOrderLookupContext,
  normalizeEmail,
  type OrderFinder,
  type OrderLookupContext,
  type OrderRecord,
  resolveOrderLookup,
} from "./orders/order-lookup.ts";
export { chatAnswerRulesText, emailDraftRulesText, skippedZoziRules } from "./rules/rules-text.ts";
export { type PolicyScan, scanPolicySensitiveText } from "./rules/policy-scan.ts";
