/*
 * Reads a customer's message by fixed words and patterns, without a model. `classifyText` joins
 * subject and body, lets the vertical's word rules choose an intent, gathers the entities, and
 * works out the urgency last, since that rests on both the intent and the entities. The vertical
 * picks the word rules and the risk words; deadlines, promises and amounts are sought in the same
 * way for all. The steps are exported as well, so that they can be used one by one.
 */
import { sanitizeExternal, sanitizeLabel } from "@plenvaro/contracts/text";
import { l3TablesOf } from "../../gates/index.ts";
import type { L3Category } from "../../gates/denylist/denylist-pack.ts";
import { inboundHits } from "../../gates/denylist/pattern-hits.ts";
import { getVerticalPack, type Vertical } from "../../packs/index.ts";
import { ACCOUNT_SECURITY, DATA_DELETION, OUTAGE } from "../../packs/words/digital-topics.ts";
import { DANGER } from "../../packs/words/goods-topics.ts";
import { CHARGEBACK, COMPLAINT, LEGAL_THREAT, REFUND } from "../../packs/words/shared-topics.ts";
import { termsOf } from "../../packs/words/topic-words.ts";
import { findOrderReference } from "../../text/order-reference.ts";
import { includesAny, termsIn } from "../../text/terms.ts";
import type { MessageClassification, MessageEntities, Urgency } from "../classification.ts";
import { extractAmount } from "./amounts.ts";
import { COMMITMENT_PATTERNS, DEADLINE_PATTERNS, URGENCY_TERMS } from "./signal-words.ts";

/**
 * Both limits shorten only what is kept of a phrase that was found, not the text that is searched.
 */
const DEADLINE_CHARS = 80;
const COMMITMENT_CHARS = 160;

const SHARED_RISKS = [REFUND, CHARGEBACK, LEGAL_THREAT, COMPLAINT, DATA_DELETION];
const RISK_TERMS: Readonly<Record<Vertical, readonly string[]>> = {
  goods: termsOf(...SHARED_RISKS, DANGER),
  digital: termsOf(...SHARED_RISKS, ACCOUNT_SECURITY, OUTAGE),
};

/** The word of the risk list for what only a whole phrase gives away, such as "you took my money". */
const RISK_TERM_OF: Readonly<Record<L3Category, string>> = {
  refund: "refund",
  compensation: "compensat",
  chargeback_dispute: "chargeback",
  legal_threat: "legal action",
  product_safety: "injur",
  account_security_incident: "compromised",
  data_deletion_request: "delete my data",
  outage_sla_claim: "outage",
};

interface InboundMessage {
  parts: readonly { type: string; text?: string; mime?: string }[];
  actor?: { external_id?: string };
}

/** What a message says, with its files named by their type. */
export function inboundText({ parts, actor }: InboundMessage): { text: string; from?: string } {
  // A picture with the mime type "image/png" becomes "[attachment:image/png]", and one whose mime
  // type is missing or empty becomes "[attachment:image]". Parts of other types leave nothing
  // behind.
  const pieces = parts.map(({ type, text, mime }) => {
    if (type === "text") return text ?? "";
    return type === "image" || type === "file" ? `[attachment:${mime || type}]` : "";
  });
  const text = sanitizeExternal(pieces.filter((piece) => piece !== "").join("\n"));
  return { text, ...(actor?.external_id && { from: actor.external_id }) };
}

/**
 * `risk_terms` is there even when it is empty, while the other members are left out if nothing was
 * found. An amount is an object, so a sum of 0 is kept too.
 */
export function extractEntitiesIn(vertical: Vertical | undefined, ...texts: (string | undefined)[]): MessageEntities {
  const text = sanitizeExternal(texts.filter((one) => one !== undefined).join("\n"));
  const order_ref = findOrderReference(text);
  const amount = extractAmount(text);
  const deadline = firstMatch(DEADLINE_PATTERNS, text);
  const commitment = firstMatch(COMMITMENT_PATTERNS, text);
  return {
    risk_terms: riskTermsIn(text, vertical),
    ...(order_ref && { order_ref }),
    ...(amount && { amount }),
    ...(deadline && { deadline: sanitizeLabel(deadline, DEADLINE_CHARS) }),
    ...(commitment && { commitment: sanitizeLabel(commitment, COMMITMENT_CHARS) }),
  };
}

/** How soon a message wants a person's eye. */
export function urgencyOf(text: string, intent: string, { deadline, commitment }: MessageEntities): Urgency {
  // "By Friday" alone gives "normal", and together with "asap" it gives "high". A complaint or a
  // reminder of a promise is "high" without either. The intent can lower the result only at the
  // end, so spam that names a deadline is still "normal".
  const isUrgent = includesAny(text, URGENCY_TERMS);
  if (intent === "complaint" || commitment !== undefined || (deadline !== undefined && isUrgent)) return "high";
  if (isUrgent || deadline !== undefined) return "normal";
  return intent === "spam" || intent === "marketing" ? "low" : "normal";
}

export type LexiconVerdict = Pick<MessageClassification, "intent" | "is_customer_service" | "confidence" | "reason"> & {
  terms: readonly string[];
};

/** What the vertical's words say that a message is about. Without `terms` none of them occurred, and it is a guess. */
export function lexiconVerdict(text: string, vertical?: Vertical): LexiconVerdict {
  const { rules, fallback } = getVerticalPack(vertical).triage;
  // The first rule that fits wins, so the order of the pack's rules decides between topics that
  // share words. A rule with `requires` needs a hit in both lists.
  const rule = rules.find(
    ({ requires, terms }) => (!requires || includesAny(text, requires)) && includesAny(text, terms),
  );
  const { intent, is_customer_service, confidence, reason } = rule ?? fallback;
  // These are all the words of the rule that won, not just those that the text contains.
  return { intent, is_customer_service, confidence, reason, terms: rule?.terms ?? [] };
}

/** A whole message, read by fixed rules alone. */
export function classifyText(
  { text, subject = "" }: { text: string; subject?: string },
  { vertical }: { vertical?: Vertical | undefined } = {},
): MessageClassification {
  const said = `${subject}\n${text}`.trim();
  const { terms: _terms, ...verdict } = lexiconVerdict(said, vertical);
  const entities = extractEntitiesIn(vertical, said);
  return { ...verdict, entities, urgency: urgencyOf(said, verdict.intent, entities) };
}

/** The intents of customers who want their money back. */
export function refundIntents(vertical?: Vertical): readonly string[] {
  return getVerticalPack(vertical).intents.refundIntents;
}

function riskTermsIn(text: string, vertical: Vertical = "goods"): string[] {
  const named = termsIn(text, RISK_TERMS[vertical]);
  // A phrase hit adds the fixed word of its category. If "refund" was also found as a word, the
  // set keeps it once.
  const meant = inboundHits(l3TablesOf(vertical), text).map(({ category }) => RISK_TERM_OF[category]);
  return [...new Set([...named, ...meant])];
}

function firstMatch(patterns: readonly RegExp[], text: string): string | undefined {
  // The order of the patterns decides, not the place in the text: "within 3 days, or by tomorrow"
  // gives "by tomorrow", because that pattern stands first.
  return patterns.map((pattern) => pattern.exec(text)?.[0]).find((match) => match !== undefined);
}
