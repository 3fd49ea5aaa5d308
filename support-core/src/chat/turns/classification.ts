/*
 * Sorts a visitor's turn by keyword into an intent, a confidence and a risk, following the rules
 * of a chat pack. The text is cleaned first and then folded for matching, while the order
 * reference is looked for in the unfolded text. The first rule that applies wins, so the order of
 * the rules in the pack matters.
 */
import { sanitizeExternal } from "@plenvaro/contracts/text";
import type { ClassifierRule, RiskLevel } from "../../packs/index.ts";
import { foldText } from "../../text/folded-text.ts";
import { findOrderReference } from "../../text/order-reference.ts";
import { type ChatPack, DEFAULT_CHAT_PACK } from "./chat-pack.ts";

export interface ChatClassification {
  intent: string;
  confidence: number;
  risk: RiskLevel;
  reason: string;
  matched_terms: string[];
  /** As the visitor wrote it. */
  order_ref?: string;
}

const PRINTABLE_ASCII = /^[ -~]+$/;
const LETTER = /[a-z]/;

/** What a visitor's turn is about. `product_terms` are the brand's own product words. */
export function classifyChatTurn(
  turn_text: string,
  { pack = DEFAULT_CHAT_PACK, product_terms = [] }: { pack?: ChatPack; product_terms?: readonly string[] } = {},
): ChatClassification {
  const said = sanitizeExternal(turn_text);
  const text = foldText(said);
  const found = (terms: readonly string[] = []) => terms.filter((term) => matchesChatTerm(text, foldText(term)));
  const applies = ({ terms, matches_product_terms }: ClassifierRule) =>
    found(terms).length > 0 || (matches_product_terms === true && found(product_terms).length > 0);

  // The last rule is left out of the search and taken only when no other applies, whatever its own
  // terms say. An empty list yields no rule at all, and the next line throws.
  const rule = pack.classifier_rules.slice(0, -1).find(applies) ?? pack.classifier_rules.at(-1);
  if (!rule) throw new Error(`聊天垂直包 ${pack.key} 缺兜底分类规则`);

  const [narrower, riskier] = [found(rule.sub_intent?.terms), found(rule.risk_escalation?.terms)];
  const order_ref = rule.drop_order_ref ? undefined : findOrderReference(said);
  return {
    intent: (narrower.length > 0 && rule.sub_intent?.intent) || rule.intent,
    confidence: rule.confidence,
    risk: (riskier.length > 0 && rule.risk_escalation?.risk) || rule.risk,
    reason: rule.reason,
    matched_terms: [...found(rule.terms), ...narrower, ...riskier],
    ...(order_ref !== undefined && { order_ref }),
  };
}

/** Whether a text in lower case holds a term. An English one has to begin a word: "refund" is in "refunds". */
export function matchesChatTerm(text: string, term: string): boolean {
  // Without this, an empty term would count as found in any text, because includes("") is true.
  if (term === "") return false;
  if (!PRINTABLE_ASCII.test(term)) return text.includes(term);
  for (let at = text.indexOf(term); at >= 0; at = text.indexOf(term, at + 1)) {
    // Only the character before the term is checked. In "prerefund refund" the first hit follows
    // an "e" and is passed over, and the second follows a space and counts.
    if (at === 0 || !LETTER.test(text.charAt(at - 1))) return true;
  }
  return false;
}
