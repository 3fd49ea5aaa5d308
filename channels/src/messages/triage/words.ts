/*
 * Holds the vocabulary of triage and the matchers built from it. Term tables are searched with
 * `termsIn`, or as plain substrings by `bounceOf`, and say that a word occurs. The patterns made
 * by `only` say that a text has nothing but known words. Both expect text in lower case, which the
 * callers have to provide.
 */
import { anyOf } from "@plenvaro/contracts/text";

// All in lower case. A term in Latin letters is found as whole words.

export const SUPPORT_TERMS = terms(`refund, return label, return my, return this, exchange it, replacement, warranty,
  damaged, broken, defective, missing part, wrong item, wrong size, not working, stopped working, where is my order,
  my order, not received, never arrived, tracking number, cancel my, rückerstattung, reklamation, defekt, remboursement,
  reembolso, devolución, rimborso, 退款, 退货, 换货, 售后, 保修, 坏了, 破损, 少发, 发错, 没收到, 未收到, 我的订单, 质量问题, 返品, 返金`);

export const INQUIRY_TERMS = terms(`wholesale, bulk order, moq, minimum order, rfq, request for quote, quotation,
  price list, distributor, reseller, oem, odm, private label, fob, exw, proforma, großhandel, mayorista, 批发, 询价, 询盘,
  报价单, 起订量, 经销, 代理商, 贴牌, 批量采购`);

export const PARTNERSHIP_TERMS = terms(`collaboration, collab, partnership, sponsorship, sponsored, influencer,
  ambassador, affiliate, media kit, my followers, my channel, ugc, kooperation, colaboración, 合作, 推广, 红人, 达人, 博主, 赞助, 带货`);

/** How help desks begin the subject of the receipt that they send by themselves. */
export const SUPPORT_AUTO_SUBJECT_TERMS = terms(`[request received], request received, ticket received, ticket created,
  we received your, we have received your, we've received your, 工单已创建, 我们已收到, 已收到您的`);

/**
 * `bounceOf` looks for these and for `HARD_TERMS` as plain substrings, so the whole-word rule of
 * `termsIn` doesn't apply to them.
 */
export const BOUNCE_SUBJECTS =
  terms(`undelivered mail, undeliverable, delivery status notification, mail delivery failed,
  mail delivery failure, returned mail, failure notice, unzustellbar, 退信, 邮件投递失败, 邮件无法投递`);

export const HARD_TERMS =
  terms(`user unknown, unknown user, no such user, does not exist, doesn't exist, address not found,
  invalid recipient, recipient rejected, address rejected, mailbox unavailable, permanent error, permanent failure,
  account disabled, 不存在, 无此用户, 地址无效, 永久`);

export const ASK_KEYWORDS =
  terms(`请, 麻烦, 帮我, 帮忙, 能不能, 可不可以, 需要, 谁来, 安排, 处理, 跟进, 确认, 看一下, 看下, 查一下, 尽快, 截止,
  记得, 别忘, 怎么, 什么时候, 有没有, 出问题, 投诉, 退款, please, can you, could you, can someone, need, asap, urgent, deadline,
  todo, follow up, remind, help`);

export const UNSUB_BODY = anyOf(
  /\byou(?:'ve| have| are|'re) (?:now |been |successfully ){0,3}unsubscribed\b/,
  /\b(?:address|e-?mail|you) (?:has|have) been removed from (?:our|the|this) (?:\w{1,20} )?list\b/,
  /^\W{0,3}(?:successfully unsubscribed|unsubscribe(?:d)? successful)/,
  /[您你]已经?(?:成功)?(?:退订|取消订阅)|^(?:退订|取消订阅)成功|^已(?:成功|为您)退订/,
);
export const UNSUB_SUBJECT = /unsubscri|opt[- ]?out|退订|取消订阅/i;
export const UNSUB_SUBJECT_DONE =
  /\b(?:confirmed|confirmation|successful(?:ly)?|completed?|been unsubscribed)\b|成功|已退订|已取消/i;

const THANKS = String.raw`thank you|thanks|thank u|thx|ty|cheers|appreciated?|danke|dank|merci|gracias|grazie|obrigad[oa]|谢谢|多谢|感谢|谢啦|谢了|辛苦|ありがとう`;
/**
 * The order matters, as `only` keeps the first alternative that fits: with "好" ahead of "好的", the
 * text "好的" would leave "的" over and fail. Put a longer word before its own beginning.
 */
const ACK = String.raw`okay|ok|got it|noted|received|understood|will do|sure|alright|sounds good|好的|好滴|好嘞|好|收到|知道了|明白|了解|嗯|行|没问题`;
const FILLER = String.raw`so much|very much|a lot|many|much|again|it|great|perfect|hi|hello|vielen|beaucoup|muchas|mille|非常|十分|太|你们|你|您|大家|亲|了|啦|哈|啊|呀|哦|ございます`;

export const HAS_THANKS_WORD = new RegExp(word(THANKS));
export const HAS_ACK_WORD = new RegExp(word(ACK));
export const THANKS_ALL = only(`${THANKS}|${FILLER}`);
export const ANY_ALL = only(`${THANKS}|${ACK}|${FILLER}`);
/**
 * Used without a check for a thanks or ack word, so in a group even fillers alone count as chit.
 */
export const GROUP_CHIT_RE = only(`${THANKS}|${ACK}|${FILLER}|lol|haha|nice|赞|厉害|牛|早上好|早安|晚安|加油`);

/** The terms that occur in a text in lower case. */
export function termsIn(text: string, table: readonly string[]): string[] {
  // The substring test is cheap and spares most terms the regular expression. Terms that don't
  // begin with a Latin letter, such as Chinese ones, need no word boundary.
  return table.filter((term) => text.includes(term) && (!/^[a-z]/.test(term) || standsAlone(term, text)));
}

function standsAlone(term: string, text: string): boolean {
  // Allows a plural or past ending: "refund" is found in "refunds" and "refunded" but not in
  // "refunding", and "oem" isn't found in "poem".
  return new RegExp(`(?<![a-z])${RegExp.escape(term)}(?:s|ed)?(?![a-z])`).test(text);
}

/**
 * Has to stay a function declaration: the tables above call it while the module loads, when a
 * `const` would not be set yet.
 */
function terms(list: string): readonly string[] {
  // Line breaks after a comma separate terms too. A comma and blank at the end of a list would add
  // an empty term, which is found in every text.
  return list.split(/,\s+/);
}

function word(alternatives: string): string {
  // An edge fails only between two Latin letters. So "ty" isn't found in "city", while "ok" is
  // found in "ok了", where no space separates the words.
  return `(?:(?<![a-z])|(?![a-z]))(?:${alternatives})(?:(?![a-z])|(?<![a-z]))`;
}

/**
 * Matches a text that consists of these words and nothing else. The look-ahead takes each word for good, the first in
 * the list that fits: trying every way to split a long run of them would take exponential time.
 */
function only(alternatives: string): RegExp {
  // The space is optional, so "谢谢你" matches as "谢谢" and then "你". An empty text doesn't match,
  // since at least one word is required.
  return new RegExp(`^(?:(?=(${word(alternatives)}))\\1 ?)+$`);
}
