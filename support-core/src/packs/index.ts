export type { AnsweredPolicy, BoundaryAnswer, SupportBoundary } from "./boundary.ts";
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
