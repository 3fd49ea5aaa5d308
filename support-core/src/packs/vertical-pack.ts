import type { SupportBoundary } from "./boundary.ts";

/** What a brand sells. A brand that never said serves "goods". */
export type Vertical = "goods" | "digital";

/** All that differs between the support of goods and that of digital products. */
export interface VerticalPack {
  key: Vertical;
  labelZh: string;
  persona: Persona;
  chatRules: ChatRules;
  emailRules: EmailRules;
  intents: PackIntents;
  chatPlan: ChatPlan;
  boundaries: readonly SupportBoundary[];
  changeGate: ChangeGate;
  draft: DraftTexts;
  triage: TriageLexicon;
}

export interface Persona {
  name: string;
  /** How it speaks, line by line. */
  lines: readonly string[];
  /** What it tells a customer who has to wait. */
  waitingNote: string;
}

export interface ChatRules {
  numbered: readonly string[];
  /** Where the merchant's own boundaries go among `numbered`. */
  boundaryRuleIndex: number;
  boundaryRuleTemplate: string;
}

export interface EmailRules {
  /** For drafting a reply. */
  emailAgent: readonly string[];
  /** For rewriting one on a colleague's instruction. */
  emailRewrite: readonly string[];
}

export interface PackIntents {
  labelsZh: Readonly<Record<string, string>>;
  /** In order. The last one is the fallback. */
  classifierRules: readonly ClassifierRule[];
  guideOpeningStrategies: readonly string[];
  normalizeEnumLine: string;
  triageScope: { include: string; exclude: string };
  /** What a mail is about, for comparing drafts with people's replies. Anything else counts as "other". */
  shadowEvalCategories: readonly string[];
  /** Those with which a customer wants money back, in mail or chat. */
  refundIntents: readonly string[];
}

export type RiskLevel = "low" | "medium" | "high";

export interface ClassifierRule {
  intent: string;
  confidence: number;
  risk: RiskLevel;
  reason: string;
  /** In lower case. A Latin one begins a word: "refund" is in "refunded". */
  terms: readonly string[];
  /** Set where one of the brand's product words also makes the rule match. */
  matches_product_terms?: boolean;
  sub_intent?: { intent?: string; terms: readonly string[] };
  risk_escalation?: { risk?: RiskLevel; terms: readonly string[] };
  drop_order_ref?: boolean;
}

export interface ChatPlan {
  missingInfo: readonly { label: string; label_en: string }[];
  defaultNextQuestionZh: string;
  handoffReplyEn: string;
}

export interface ChangeGate {
  /** By change kind: the boundaries that have to be answered first. */
  governing: Readonly<Record<string, readonly string[]>>;
  /** A further boundary that such a change needs once the customer speaks of one of these. */
  mentions: readonly { changeKind: string; terms: readonly string[]; boundaryId: string }[];
  window: { boundaryId: string; valuePath: string; defaultDays: number };
}

export interface DraftTexts {
  template: DraftTemplate;
  /** Each begins with "<number>. ". */
  rules: readonly string[];
}

/** Placeholders stand in braces, such as "{customer}". */
export interface DraftTemplate {
  greeting: string;
  record: string;
  noRecord: string;
  policy: string;
  timeline: string;
  withinWithChange: string;
  within: string;
  outside: string;
  noRecordNextStep: string;
  signoff: string;
  fallbackSubject: string;
  orderSubject: string;
  /** Whether the window is stated though no fact backs it. */
  policyWhenUnknown: boolean;
}

export interface TriageLexicon {
  rules: readonly TriageRule[];
  fallback: Omit<TriageRule, "terms" | "requires">;
}

export interface TriageRule {
  /** One of these must occur too. */
  requires?: readonly string[];
  terms: readonly string[];
  intent: string;
  is_customer_service: boolean;
  confidence: number;
  reason: string;
}
