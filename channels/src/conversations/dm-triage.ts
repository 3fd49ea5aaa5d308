/**
 * Turns a decision model's answers about a direct message into a triage result, and tells which
 * positions can take a message of the resulting domain. Missing or unknown answers fall back to
 * defaults, so even an empty list gives a result: no reply needed, "other", confidence 0.5,
 * "normal" and no labels.
 */
export const DM_TRIAGE_DOMAINS = ["support", "kol", "b2b", "moderation", "social", "other"] as const;

export type DmTriageDomain = (typeof DM_TRIAGE_DOMAINS)[number];

/** The decision model's answer to one question. */
export interface DecisionAnswer {
  id: string;
  yes?: number;
  probs?: Readonly<Record<string, number>>;
  choice?: string;
  confidence?: number;
}

export interface DmTriageResult {
  needs_reply: boolean;
  domain: DmTriageDomain;
  confidence: number;
  priority: "high" | "normal" | "low";
  labels: ("spam" | "complaint")[];
  by: "decision_model";
}

export interface PositionCandidate {
  id: string;
  /** With it, the position takes this domain and no other. */
  domain?: string;
  capabilities?: readonly string[];
}

/** A position needs one of them. */
const CAPABILITIES: Readonly<Record<Exclude<DmTriageDomain, "social">, readonly string[]>> = {
  support: ["shop_support"],
  kol: ["kol_work"],
  b2b: ["b2b_outbound", "b2b_records", "b2b_leads"],
  moderation: ["watch_reports"],
  other: [],
};

export function parseDmTriageDecisionResult({ answers }: { answers: readonly DecisionAnswer[] }): DmTriageResult {
  // If a question was answered twice, the first answer counts.
  const answerTo = (question: string): DecisionAnswer | undefined => answers.find(({ id }) => id === question);
  const target = answerTo("target_domain");
  // The match is exact, so "Support" becomes "other". The confidence is then looked up under
  // "other" first, not under the model's own word.
  const domain = DM_TRIAGE_DOMAINS.find((known) => known === target?.choice) ?? "other";
  const priority = answerTo("priority")?.choice;
  return {
    needs_reply: isYes(answerTo("needs_reply")),
    domain,
    confidence: probability(target?.probs?.[domain]) ?? probability(target?.confidence) ?? 0.5,
    priority: priority === "high" || priority === "low" ? priority : "normal",
    labels: (["spam", "complaint"] as const).filter((label) => isYes(answerTo(`is_${label}`))),
    by: "decision_model",
  };
}

/** `sourcePositionId` is the position that the direct message came through. */
export function candidateMatchesDomain(
  { id, domain: fixed, capabilities = [] }: PositionCandidate,
  domain: DmTriageDomain,
  sourcePositionId?: string,
): boolean {
  // A fixed domain overrides the capabilities: a position fixed to "kol" gets no "support" message
  // even with "shop_support".
  if (fixed) return fixed === domain;
  const has = (capability: string): boolean => capabilities.includes(capability);
  // "other" lists no capability, so `some` is false and only a position fixed to "other" matches.
  if (domain !== "social") return CAPABILITIES[domain].some(has);
  if (id === sourcePositionId)
    return capabilities.length === 0 || ["social_dm", "social_post", "watch_reports"].some(has);
  // Elsewhere "social_dm" beside "shop_support" isn't enough, unless "social_post" is there too.
  return has("social_post") || (has("social_dm") && !has("shop_support"));
}

function isYes(answer: DecisionAnswer | undefined): boolean {
  // Exactly 0.5 is a yes, and no usable number is a no.
  return (probability(answer?.yes) ?? probability(answer?.probs?.yes) ?? 0) >= 0.5;
}

function probability(value: unknown): number | undefined {
  // Clamps 1.7 to 1 and -0.2 to 0. NaN gives undefined, so that `??` in the callers moves on to
  // the next source.
  return typeof value === "number" && !Number.isNaN(value) ? Math.min(1, Math.max(0, value)) : undefined;
}
