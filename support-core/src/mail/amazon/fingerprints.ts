/*
 * Recognises kinds of Amazon message by their words and finds order numbers. Each matcher folds
 * the text, tests it against a table of patterns, and returns either null or a match with its
 * rule, confidence and signals. The matchers know nothing of each other or of the sender: whoever
 * calls them sets the order and so decides between kinds when a text fits several. The order
 * numbers from extractOrderIds are what matchReturnsClaims needs as its second condition.
 */
import { foldText } from "../../text/folded-text.ts";
import {
  AMAZON_CONFIRMATION_RECEIPT_FINGERPRINTS,
  AMAZON_CS_RELAY_IT_MARKERS,
  AMAZON_CS_RELAY_IT_MIN_MARKERS,
  AMAZON_DELIVERY_FAILURE_FINGERPRINTS,
  AMAZON_OPT_OUT_FINGERPRINTS,
  AMAZON_PHISHING_ACTION_RES,
  AMAZON_PHISHING_IMPERSONATION_RE,
  AMAZON_RETURNS_CLAIMS_FINGERPRINTS,
  type ClaimType,
  type NoticeRow,
} from "./notice-words.ts";

/** How far each way of telling a message is trusted. */
export const CONFIDENCE = {
  confirmedFingerprint: 0.95,
  unconfirmedFingerprint: 0.7,
  unconfirmedCombo: 0.75,
  phishingHeuristic: 0.6,
  csRelayItalian: 0.8,
} as const;

export type AmazonMessageType =
  | "buyer_message"
  | "buyer_reply"
  | "buyer_opt_out"
  | "delivery_failure"
  | "confirmation_receipt"
  | ClaimType
  | "phishing_suspect"
  | "amazon_cs_relay";

export interface FingerprintMatch {
  message_type: AmazonMessageType;
  matched_rule: string;
  confidence: number;
  signals: string[];
}

/**
 * A digit or hyphen on either side rules a match out, so no piece of a longer number is taken:
 * "123-1234567-1234567" counts, "0123-1234567-1234567" does not. The pattern is global and fit for
 * match and replace, which start from the beginning; test or exec would remember the last
 * position.
 */
const ORDER_ID = /(?<![\d-])\d{3}-\d{7}-\d{7}(?![\d-])/g;

/** Amazon's order numbers, each once. */
export function extractOrderIds({ subject = "", body_text = "", body_html = "" }: MessageTexts): string[] {
  // The line breaks keep digits of two fields from joining into one number. Without a match the
  // set is built from null, which gives an empty list.
  return [...new Set([subject, body_text, body_html].join("\n").match(ORDER_ID))];
}

export interface MessageTexts {
  subject?: string | undefined;
  body_text?: string | undefined;
  body_html?: string | undefined;
}

export function stripOrderIds(text: string): string {
  // A blank takes the number's place so that the text on both sides doesn't run together.
  return text.replace(ORDER_ID, " ");
}

export function matchOptOut(text: string): FingerprintMatch | null {
  return matchNotice(text, AMAZON_OPT_OUT_FINGERPRINTS, "buyer_opt_out", "opt_out");
}

export function matchDeliveryFailure(text: string): FingerprintMatch | null {
  return matchNotice(text, AMAZON_DELIVERY_FAILURE_FINGERPRINTS, "delivery_failure", "delivery_failure");
}

export function matchConfirmationReceipt(text: string): FingerprintMatch | null {
  // This table holds bare patterns, so each is made a row here. As "unconfirmed" they give a
  // confidence of 0.7.
  const rows = AMAZON_CONFIRMATION_RECEIPT_FINGERPRINTS.map((re) => ({ re, evidence: "unconfirmed" }) as const);
  return matchNotice(text, rows, "confirmation_receipt", "confirmation_receipt");
}

/** Words like these mean a notice only beside an order's number. */
export function matchReturnsClaims(text: string, order_ids: readonly string[]): FingerprintMatch | null {
  const words = foldText(text);
  // The type comes from the first row that matches, so the order of the table decides between
  // claims.
  const row = order_ids.length > 0 ? AMAZON_RETURNS_CLAIMS_FINGERPRINTS.find(({ re }) => re.test(words)) : undefined;
  if (!row) return null;
  const { message_type } = row;
  return {
    message_type,
    matched_rule: `body_${message_type}_unconfirmed`,
    confidence: CONFIDENCE.unconfirmedCombo,
    signals: [`${message_type}:unconfirmed`, "order_id_present"],
  };
}

export function matchPhishingHeuristic(text: string): FingerprintMatch | null {
  const words = foldText(text);
  if (!AMAZON_PHISHING_IMPERSONATION_RE.test(words)) return null;
  // Posing as Amazon is not enough; the text must also urge at least one action. All actions found
  // are reported, so two of them make three signals with the impersonation.
  const urged = AMAZON_PHISHING_ACTION_RES.filter(({ re }) => re.test(words)).map(({ code }) => `phishing:${code}`);
  if (urged.length === 0) return null;
  return {
    message_type: "phishing_suspect",
    matched_rule: "body_phishing_heuristic",
    confidence: CONFIDENCE.phishingHeuristic,
    signals: ["phishing:impersonation", ...urged],
  };
}

export function matchCsRelayItalian(text: string): FingerprintMatch | null {
  const words = foldText(text);
  // Counts different markers, not how often one occurs.
  const found = AMAZON_CS_RELAY_IT_MARKERS.filter((marker) => marker.test(words)).length;
  if (found < AMAZON_CS_RELAY_IT_MIN_MARKERS) return null;
  return {
    message_type: "amazon_cs_relay",
    matched_rule: "body_cs_relay_it_template",
    confidence: CONFIDENCE.csRelayItalian,
    signals: [`cs_relay_it:${found}_markers`],
  };
}

function matchNotice(
  text: string,
  rows: readonly NoticeRow[],
  message_type: AmazonMessageType,
  name: string,
): FingerprintMatch | null {
  const words = foldText(text);
  const row = rows.find(({ re }) => re.test(words));
  if (!row) return null;
  // A confirmed row for a failed delivery gives "body_delivery_failure_confirmed" at 0.95; any
  // other evidence gives 0.7.
  return {
    message_type,
    matched_rule: `body_${name}_${row.evidence}`,
    confidence: row.evidence === "confirmed" ? CONFIDENCE.confirmedFingerprint : CONFIDENCE.unconfirmedFingerprint,
    signals: [`${name}:${row.evidence}`],
  };
}
