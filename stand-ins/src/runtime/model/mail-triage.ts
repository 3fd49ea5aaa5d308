/*
 * Answers the inbox's triage question with a verdict in JSON. The last message must be JSON with
 * `allowed_routes`; without routes the answer is undefined, so other questions pass by.
 * `classifyText` judges the mail once, and route, kind, reply and summary follow from that, while
 * each message rule is scored separately against subject and body.
 */
import { recordOf, recordsOf, textOf, textsOf } from "@plenvaro/contracts/lenient";
import { EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import { classifyText, refundIntents } from "@plenvaro/support-core/mail";
import { type ChatMessage, chatContentText } from "@plenvaro/model-gateway";

/** Below it, the inbox doesn't act on a verdict. */
const SURE = 0.6;
/**
 * Recognises a rule about advertising, whereas `PITCH_WORDS` recognises such a mail. Two patterns
 * are needed because a pitch seldom calls itself one.
 */
const PITCH_RULE = /推销|广告|\b(?:sales pitch|pitches|cold e-?mail|spam)\b/i;
const PITCH_WORDS =
  /推销|合作推广|优惠套餐|\b(?:seo services?|backlinks?|guest post|boost your|increase your (?:sales|traffic)|special offer)\b/i;
const BETWEEN_WORDS = /[\s、，,。；;/（）()「」“”："':]+/;

/** Sorts a mail as the inbox asks its model to. Nothing for any other question. */
export function triageAnswer(messages: readonly ChatMessage[]): string | undefined {
  const asked = questionIn(messages);
  const routes = textsOf(asked.allowed_routes);
  if (routes.length === 0) return undefined;
  const [subject, text] = [unfenced(asked.subject), unfenced(asked.body)];
  const { intent, is_customer_service, confidence, reason, urgency } = classifyText({ text, subject });
  // A customer verdict at 0.5 is not trusted: the mail goes to "inbox" as "personal_other" with no
  // reply needed. Its confidence is then raised to 0.6, so that the inbox acts on this cautious
  // verdict.
  const isCustomer = is_customer_service && confidence >= SURE;
  return JSON.stringify({
    route: isCustomer && routes.includes("support") ? "support" : "inbox",
    labels: [],
    needs_reply: isCustomer,
    priority: urgency,
    summary: reason,
    confidence: Math.max(confidence, SURE),
    kind: isCustomer ? (refundIntents().includes(intent) ? "after_sales" : "customer_question") : "personal_other",
    rule_hits: recordsOf(asked.rules).flatMap((rule) => {
      const score = stubRuleScore(textOf(rule.text), `${subject}\n${text}`);
      return score === undefined ? [] : [{ id: rule.id, confidence: score }];
    }),
  });
}

/** How well a mail fits what a message rule describes. */
function stubRuleScore(ruleText: string, text: string): number | undefined {
  if (PITCH_RULE.test(ruleText)) return PITCH_WORDS.test(text) ? 0.85 : undefined;
  // "物流、退款的信" becomes "物流" and "退款". Single characters are dropped, since they would match nearly
  // any mail.
  const words = ruleText
    .toLowerCase()
    .split(BETWEEN_WORDS)
    .map((word) => word.replace(/的信?$/, ""))
    .filter((word) => word.length >= 2);
  const mail = text.toLowerCase();
  // One word found anywhere in the mail is enough, even inside a longer word.
  return words.some((word) => mail.includes(word)) ? 0.8 : undefined;
}

function questionIn(messages: readonly ChatMessage[]): Record<string, unknown> {
  const last = messages.at(-1);
  try {
    return recordOf(JSON.parse(last ? chatContentText(last.content) : ""));
  } catch {
    // Most questions are no JSON.
    return {};
  }
}

function unfenced(value: unknown): string {
  return textOf(value).replace(EXTERNAL_FENCE.open, "").replace(EXTERNAL_FENCE.close, "").trim();
}
