/*
 * Looks through the words of an Amazon draft for links, emoji and GIFs, contact details, marketing
 * and pressure on reviews. Each check joins the parts of the draft it covers into one text and
 * runs patterns from the word tables over it; a finding names the rule by a code and shows a short
 * piece of the text as evidence. The checks share no state and don't depend on each other's order.
 */
import { cutText } from "@plenvaro/contracts/text";
import { parse } from "tldts";
import { amazonHostOf, isMarketplaceRelayAddress } from "./addresses.ts";
import { stripOrderIds } from "./fingerprints.ts";
import type { AmazonDraft, Finding } from "./outbound-draft.ts";
import {
  BARE_DOMAIN_RE,
  EMAIL_RE,
  EMOJI_RE,
  GIF_RES,
  type LabelledPattern,
  MARKETING_RES,
  PHONE_RES,
  REVIEW_MANIPULATION_RES,
  SCHEME_URL_RE,
} from "./outbound-words.ts";

/** One violation for each foreign host. */
export function checkLinks({ body_text, body_html = "" }: AmazonDraft): Finding[] {
  // A namespace is written like a web address but links nowhere, so it is taken out before it can
  // count as a foreign host.
  const text = `${body_text}\n${body_html.replace(/\bxmlns(?::\w{1,20})?="[^"]{0,200}"/g, "")}`;
  // Host to the first link that led there: three links to one host make one finding.
  const foreign = new Map<string, string>();
  for (const { link, host } of linksIn(text)) {
    if (!amazonHostOf(host) && !foreign.has(host)) foreign.set(host, link);
  }
  return [...foreign].map(([host, link]) => ({
    code: "external_link",
    detail: `正文含外部链接（${host}）。Amazon 站内信禁止任何站外链接，只有 amazon.<站点> 自家订单链接可以出现。`,
    evidence: cutText(link, 80),
  }));
}

/** A domain that stands alone is one too: mail clients make a link of it. */
export function linksIn(text: string): { link: string; host: string }[] {
  // Links with a scheme come first, so checkLinks shows the whole address where a host is found
  // both ways. One that can't be parsed stands in for its own host instead of dropping out.
  return [
    ...[...text.matchAll(SCHEME_URL_RE)].map(([link]) => ({ link, host: URL.parse(link)?.hostname ?? link })),
    ...[...text.matchAll(BARE_DOMAIN_RE)].flatMap(([, , host = "", path = ""]) =>
      isDomain(host) ? [{ link: host + path, host: host.toLowerCase() }] : [],
    ),
  ];
}

export function checkEmojiAndGif(draft: AmazonDraft): Finding[] {
  const { subject, body_text, body_html = "", attachments = [] } = draft;
  const text = [subject, body_text, body_html].join("\n");
  const emoji = EMOJI_RE.exec(text)?.[0];
  // Name and type both join the searched text, so an attached GIF is found though the letter never
  // mentions it. Emoji are looked for in the subject and the bodies alone.
  const files = attachments.map(({ filename, content_type }) => `${filename} ${content_type}`);
  const gif = firstMatch(GIF_RES, [text, ...files].join("\n"));
  return [
    emoji && { code: "emoji", detail: "Amazon 站内信禁止 emoji，请改成纯文字表达。", evidence: emoji },
    gif && { code: "gif", detail: "Amazon 站内信禁止 GIF 动图。", evidence: cutText(gif, 40) },
  ];
}

export function checkContactDetails({ body_text, body_html = "" }: AmazonDraft): Finding[] {
  const text = `${body_text}\n${body_html}`;
  // Order numbers go first, since their long groups of digits could pass for a phone number.
  const phone = firstMatch(PHONE_RES, stripOrderIds(text));
  // A relay address is skipped and the search goes on to the next one.
  const address = text.match(EMAIL_RE)?.find((one) => !isMarketplaceRelayAddress(one));
  return [
    phone && {
      code: "phone_number",
      detail: "正文含电话号码。Amazon 禁止在站内信里给出任何站外联系方式，只能在站内消息里沟通。",
      evidence: cutText(phone, 40),
    },
    address && {
      code: "email_address",
      detail: "正文含邮箱地址。Amazon 禁止在站内信里给出邮箱等站外联系方式（引导站外沟通是高风险违规）。",
      evidence: cutText(`***${address.slice(address.indexOf("@"))}`, 60),
    },
  ];
}

export function checkMarketingAndReviews({ subject, body_text }: AmazonDraft): Finding[] {
  const text = `${subject}\n${body_text}`;
  const marketing = firstLabelled(MARKETING_RES, text);
  const review = firstLabelled(REVIEW_MANIPULATION_RES, text);
  return [
    marketing && {
      code: "marketing_content",
      detail: `正文含营销内容（${marketing.label}）。Amazon 站内信只能就买家本次问题沟通，禁止促销、优惠券与引导购买其他商品。`,
      evidence: marketing.evidence,
    },
    review && {
      code: "review_manipulation",
      detail: `正文含诱导评价措辞（${review.label}）。索要好评或要求删改差评是 Amazon 处置最重的一类违规。`,
      evidence: review.evidence,
    },
  ];
}

/** "Sorry.It" is a missing blank, and "invoice.pdf" a file. */
function isDomain(written: string): boolean {
  // In "Sorry.It" the ending "It" is neither lower case nor part of a word all in capitals, so it
  // fails; "shop.com" and "SHOP.COM" both pass.
  const suffix = written.slice(written.lastIndexOf(".") + 1);
  const isOneCase = suffix === suffix.toLowerCase() || written === written.toUpperCase();
  // "pdf" is no public suffix, which rules out "invoice.pdf". The domain is null for a bare suffix
  // such as "co.uk", with no name before it.
  const { isIcann, domain } = parse(written);
  return isOneCase && isIcann === true && domain !== null;
}

/**
 * The order of the patterns decides, not the place in the text: a match of the first pattern wins
 * over an earlier one of the second.
 */
function firstMatch(patterns: readonly RegExp[], text: string): string | undefined {
  return patterns.map((pattern) => pattern.exec(text)?.[0]).find((match) => match !== undefined);
}

function firstLabelled(
  rows: readonly LabelledPattern[],
  text: string,
): { label: string; evidence: string } | undefined {
  // The first row that matches gives the label, so the order of the table matters where a text
  // fits several.
  for (const { label, re } of rows) {
    const match = re.exec(text)?.[0];
    if (match !== undefined) return { label, evidence: cutText(match.trim(), 60) };
  }
  return undefined;
}
