/**
 * Judges risk in two ways: by cues found in a card's text, and by reading the model's reply, given
 * as a probability or in words. Both end in the same verdict, which carries a reason only when it
 * is flagged.
 */
export interface RiskVerdict {
  flagged: boolean;
  reason?: string;
}

/** Matched inside words too, so none is as short as "sue", which "issue" holds. A false hit only asks a person. */
export const IMPLICIT_RISK_KEYWORDS: readonly string[] = [
  ["refund", "money back", "reimburs", "compensat", "store credit", "chargeback", "charge back", "dispute"],
  ["complain", "bad review", "negative review", "fraud", "scam", "counterfeit"],
  ["lawyer", "attorney", "lawsuit", "legal action", "small claims", "police", "gdpr", "bank account"],
  ["injur", "allerg", "hospital", "caught fire", "electric shock", "product recall"],
  ["退款", "退钱", "赔", "补偿", "拒付", "投诉", "差评", "欺诈", "诈骗", "假货"],
  ["律师", "起诉", "法院", "报警", "消协", "曝光", "收款账户", "受伤", "过敏", "起火", "触电", "召回"],
  ["erstatt", "beschwerde", "anwalt", "rembours", "avocat", "reembols", "abogado", "rimbors", "返金", "苦情"],
].flat();

/**
 * Longer phrases stand before their beginnings, so "no risk" is removed whole and not just "no".
 * The word boundary keeps "notable" from counting as a no; it can't serve after Chinese
 * characters, which JavaScript doesn't treat as word characters.
 */
export const RISK_NEGATION_RE =
  /^(?:(?:no risk|not risky|none|no|false|n|0)\b|没有风险|不存在风险|无风险|不存在|没有|不是|否|无)/i;

const STARTS_WITH_SEPARATOR = /^[,，.。:：\-\s]/;
const STARTS_WITH_YES = /^(?:(?:yes|true|y|1)\b|是|存在|有风险)/i;
const NAMES_A_RISK = /risk|refund|complaint|赔|退|投诉|风险/i;
const NAMED_CUES = 3;
const REASON_LENGTH = 160;

export function detectKeywordRisk(text: string): RiskVerdict {
  // Only the text is lowered, so the cues themselves must be written in lower case.
  const lower = text.toLowerCase();
  const cues = IMPLICIT_RISK_KEYWORDS.filter((cue) => lower.includes(cue));
  if (cues.length === 0) return { flagged: false };
  return { flagged: true, reason: `matched_risk_cue:${cues.slice(0, NAMED_CUES).join(",")}` };
}

/** Reads the model's answer to the question whether a card is risky. A probability decides alone. */
export function parseNoulRiskAnswer(answer?: { yes?: number; choice?: string }): RiskVerdict {
  const { yes, choice: said = "" } = answer ?? {};
  // Exactly 0.5 is flagged. NaN is passed over, and the words decide.
  if (yes !== undefined && Number.isFinite(yes)) {
    return yes >= 0.5 ? { flagged: true, reason: `noul_risk_yes:${yes.toFixed(2)}` } : { flagged: false };
  }
  const choice = said.trim();
  if (choice === "" || RISK_NEGATION_RE.test(choice)) {
    // A denial holds only if nothing or a separator follows it: "No, a small change" is cleared,
    // while "no refund" leaves "refund", goes on to the tests below and is flagged.
    const rest = choice.replace(RISK_NEGATION_RE, "").trim();
    if (rest === "" || STARTS_WITH_SEPARATOR.test(rest)) return { flagged: false };
  }
  const flagged = STARTS_WITH_YES.test(choice) || NAMES_A_RISK.test(choice);
  return flagged ? { flagged, reason: choice.slice(0, REASON_LENGTH) } : { flagged };
}
