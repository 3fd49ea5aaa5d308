/*
 * Decides which kind of Amazon message a mail is, and from that what has to happen with it.
 * detectAmazonChannel collects the texts, order numbers and relay address; matchOf then picks the
 * kind, by the sender first and the words second. The result goes to buildAmazonChannelMeta for
 * storing and to describeAmazonDetection for people to read, while isAmazonNotice repeats the
 * detection on a stored mail. Two tables are keyed by message type, so a new type needs a row in
 * both.
 */
import { htmlToText } from "@plenvaro/web-pages";
import {
  amazonHostOf,
  domainOf,
  isMarketplaceRelayAddress,
  maskAmazonRelayAddress,
  systemDomainTldOf,
} from "./addresses.ts";
import {
  type AmazonMessageType,
  CONFIDENCE,
  extractOrderIds,
  type FingerprintMatch,
  matchConfirmationReceipt,
  matchCsRelayItalian,
  matchDeliveryFailure,
  matchOptOut,
  matchPhishingHeuristic,
  matchReturnsClaims,
} from "./fingerprints.ts";

/** A mail's headers and texts; null where it has none. */
export interface AmazonHints {
  from_email: string;
  from_name: string | null;
  /**
   * A relay address here marks a mail from Amazon's own address as one that can be a buyer's.
   */
  reply_to_email: string | null;
  subject: string;
  body_text: string | null;
  body_html: string | null;
  /**
   * Searched for failed checks; null counts as no failure.
   */
  authentication_results: string | null;
  /**
   * Makes the difference between "buyer_reply" and "buyer_message", and no other.
   */
  in_reply_to_message_id: string | null;
}

export interface AmazonDetection extends FingerprintMatch {
  /** A country's code; nothing for a mail that only poses as Amazon's. */
  marketplace: string | null;
  /**
   * Italian for a message relayed by customer service, whatever the marketplace; otherwise the
   * marketplace's language, or "en" where no host is known.
   */
  default_language: string;
  order_ids: string[];
  comm_mgr_tok: string | null;
  /**
   * The sender's address if that is a relay one, otherwise the reply-to address if that is.
   */
  relay_address: string | null;
}

/**
 * The two fields that can be null in a detection are left out here when they are empty.
 */
export type AmazonChannelMeta = Omit<AmazonDetection, "comm_mgr_tok" | "relay_address"> & {
  comm_mgr_tok?: string;
  relay_address?: string;
  last_buyer_message_at?: string;
};

/** Whether a person has to look, and whether a run drafts a reply. What gets no draft is no customer's letter. */
export const AMAZON_MESSAGE_ACTIONS: Readonly<
  Record<AmazonMessageType, { needs_human_review: boolean; generates_draft: boolean }>
> = {
  buyer_message: { needs_human_review: false, generates_draft: true },
  buyer_reply: { needs_human_review: false, generates_draft: true },
  amazon_cs_relay: { needs_human_review: true, generates_draft: true },
  buyer_opt_out: { needs_human_review: false, generates_draft: false },
  delivery_failure: { needs_human_review: true, generates_draft: false },
  confirmation_receipt: { needs_human_review: false, generates_draft: false },
  // These are answered in the seller account, within a deadline.
  return_request: { needs_human_review: true, generates_draft: false },
  a_to_z_claim: { needs_human_review: true, generates_draft: false },
  chargeback_notice: { needs_human_review: true, generates_draft: false },
  phishing_suspect: { needs_human_review: true, generates_draft: false },
};

const TYPE_NAMES: Readonly<Record<AmazonMessageType, string>> = {
  buyer_message: "买家来信",
  buyer_reply: "买家回信",
  amazon_cs_relay: "Amazon 客服转来的买家问题",
  buyer_opt_out: "买家不再接收消息",
  delivery_failure: "上一封没有送达买家",
  confirmation_receipt: "发信回执",
  return_request: "退货申请",
  a_to_z_claim: "A-to-Z 索赔",
  chargeback_notice: "信用卡拒付",
  phishing_suspect: "疑似冒充 Amazon 的钓鱼邮件",
};

/**
 * The equals sign may be percent-encoded, as it is when one link is carried inside another.
 */
const TOKEN = /commMgrTok(?:=|%3D)([\w~.-]{4,200})/i;
const AUTHENTICATION_FAILED = /\bdmarc\s?=\s?fail\b/i;
const SINGLE_CHECK_FAILED = [/\bspf\s?=\s?(?:hard|soft)?fail\b/i, /\bdkim\s?=\s?fail\b/i];

/** What kind of Amazon message a mail is. Nothing for any other mail. */
export function detectAmazonChannel(hints: AmazonHints): AmazonDetection | undefined {
  const { from_email, from_name, reply_to_email, subject, body_text, body_html } = hints;
  // The HTML is read only where the plain text is missing or blank.
  const body = body_text?.trim() ? body_text : htmlToText(body_html ?? "");
  const text = [subject, body].join("\n");
  // Both bodies are searched as they came, whichever one the text was taken from: a number may
  // stand only in the address of a link.
  const order_ids = extractOrderIds({ subject, body_text: body_text ?? "", body_html: body_html ?? "" });
  const relay_address = [from_email, reply_to_email].find((one) => one !== null && isMarketplaceRelayAddress(one));
  // The display name goes into "posing" alone, which matchOf reads for senders outside Amazon.
  const match = matchOf(hints, { text, order_ids, posing: [from_name ?? "", text].join("\n") });
  if (!match) return undefined;
  // The relay address is asked only where the sender's domain is no known Amazon host. A sender at
  // "marketplace.amazon.co.uk" gives "GB" and "en".
  const host = amazonHostOf(domainOf(from_email)) ?? amazonHostOf(domainOf(relay_address ?? ""));
  return {
    ...match,
    marketplace: host?.marketplace ?? null,
    default_language: match.message_type === "amazon_cs_relay" ? "it" : (host?.language ?? "en"),
    order_ids,
    comm_mgr_tok: TOKEN.exec(`${body_text ?? ""}\n${body_html ?? ""}`)?.[1] ?? null,
    relay_address: relay_address ?? null,
  };
}

/** Whether a stored mail is one of Amazon's notices, or poses as one. Nobody waits for an answer to it. */
export function isAmazonNotice(mail: {
  from: { email: string; name?: string };
  subject: string;
  text: string;
}): boolean {
  // Null switches off whatever rests on a header. Without the answered message's id a reply counts
  // as "buyer_message", which changes nothing here, since both kinds get a draft.
  const found = detectAmazonChannel({
    from_email: mail.from.email,
    from_name: mail.from.name ?? null,
    reply_to_email: null,
    subject: mail.subject,
    body_text: mail.text,
    body_html: null,
    authentication_results: null,
    in_reply_to_message_id: null,
  });
  // False both for a mail that has nothing to do with Amazon and for a message that gets a draft.
  return found !== undefined && !AMAZON_MESSAGE_ACTIONS[found.message_type].generates_draft;
}

/** What is kept with the message. Only a buyer's own words start the clock of the reply. */
export function buildAmazonChannelMeta(
  { comm_mgr_tok, relay_address, ...facts }: AmazonDetection,
  at: string,
): AmazonChannelMeta {
  return {
    ...facts,
    ...(comm_mgr_tok !== null && { comm_mgr_tok }),
    ...(relay_address !== null && { relay_address }),
    ...(isAmazonBuyerConversationMessage(facts.message_type) && { last_buyer_message_at: at }),
  };
}

export function describeAmazonDetection({
  message_type,
  marketplace,
  order_ids,
  relay_address,
}: AmazonDetection): string {
  // A German mail with one order reads "买家来信（DE 站，订单 …）". At most three orders are named, the
  // relay address is masked, and without any details the brackets go too.
  const details = [
    marketplace && `${marketplace} 站`,
    order_ids[0] && `订单 ${order_ids.slice(0, 3).join("、")}`,
    relay_address && maskAmazonRelayAddress(relay_address),
  ].filter((detail) => detail);
  return details.length > 0 ? `${TYPE_NAMES[message_type]}（${details.join("，")}）` : TYPE_NAMES[message_type];
}

/**
 * A question relayed by Amazon's customer service doesn't count, though it gets a draft.
 */
export function isAmazonBuyerConversationMessage(message_type: string): boolean {
  return message_type === "buyer_message" || message_type === "buyer_reply";
}

function matchOf(
  { from_email, reply_to_email, authentication_results, in_reply_to_message_id }: AmazonHints,
  { text, order_ids, posing }: { text: string; order_ids: string[]; posing: string },
): FingerprintMatch | null {
  const isRelayed = isMarketplaceRelayAddress(from_email);
  const isSystem = systemDomainTldOf(from_email) !== null;
  // A sender outside Amazon can only be a suspect or nothing at all; the other kinds need one of
  // Amazon's domains.
  if (!isRelayed && !isSystem) return matchPhishingHeuristic(posing);
  // Has to come before the words are read: otherwise a forged Amazon sender could pass as a buyer
  // or as a notice.
  if (failsAuthentication(authentication_results ?? "")) {
    return {
      message_type: "phishing_suspect",
      matched_rule: "sender_authentication_failed",
      confidence: CONFIDENCE.confirmedFingerprint,
      signals: ["phishing:authentication_failed"],
    };
  }
  const isForBuyer = isRelayed || isMarketplaceRelayAddress(reply_to_email ?? "");
  // A buyer can write anything, also what reads like one of Amazon's notices.
  if (isRelayed)
    return matchPhishingHeuristic(text) ?? matchCsRelayItalian(text) ?? buyerMessage(in_reply_to_message_id);
  // The first match wins, so the fallback to a buyer's message stands last. Without a relay
  // address to reply to, a mail from Amazon that fits no notice gives null, and
  // detectAmazonChannel then returns nothing.
  return (
    matchOptOut(text) ??
    matchDeliveryFailure(text) ??
    matchConfirmationReceipt(text) ??
    matchCsRelayItalian(text) ??
    matchReturnsClaims(text, order_ids) ??
    (isForBuyer ? buyerMessage(in_reply_to_message_id) : null)
  );
}

/**
 * An empty id counts like null: no message is answered.
 */
function buyerMessage(answered: string | null): FingerprintMatch {
  return {
    message_type: answered ? "buyer_reply" : "buyer_message",
    matched_rule: "relay_address",
    confidence: CONFIDENCE.confirmedFingerprint,
    signals: ["relay_address"],
  };
}

/** By the word of our own mail provider. One that checks nothing says nothing either way. */
function failsAuthentication(results: string): boolean {
  // A failed DMARC is enough by itself, while SPF and DKIM must both fail. "spf=softfail
  // dkim=fail" is a failure, "spf=fail dkim=pass" is not, and an empty text never is.
  return AUTHENTICATION_FAILED.test(results) || SINGLE_CHECK_FAILED.every((check) => check.test(results));
}
