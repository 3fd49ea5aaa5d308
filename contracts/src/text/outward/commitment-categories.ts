/*
 * Sorts what a sentence offers into kinds of promise, in English and Chinese. A draft sentence
 * meets the `promise` patterns only after `AFFIRMATION` has matched, so they name the thing and
 * needn't prove that anybody agrees to it. `commitmentKnown` runs `establishes` over the sources
 * and turns each find into a category key. Both sides go through `states`, which passes over
 * denied mentions. Gaps such as `[^,。]{0,6}` keep a match within one clause and count on the plain
 * comma of normalised text.
 */
import { anyOf, inOrder } from "../any-of.ts";
import { AMOUNT } from "../money-words.ts";

/**
 * When a sentence has digits and all its figures are known, the category keys aren't consulted. A
 * kind without `establishes` is reported even then.
 */
export interface CommitmentCategory {
  /** Stored on cards as part of a known-commitment key: it never changes. */
  id: string;
  /**
   * Must not contain "，": `instruction` cuts the message there, so "替你答应了退款、交期（30），你没说过…" yields
   * "退款、交期（30）".
   */
  name: string;
  /** Finds the thing in a sentence that affirms something. */
  promise: RegExp;
  /** Finds it in a source. Absent where no source can make such a promise safe. */
  establishes?: RegExp;
}

/**
 * Has no category of its own and counts through `PRICE`. "$5 off" matches but "5 offers" doesn't,
 * and the lookahead after 折 keeps out 折叠.
 */
const DISCOUNT = anyOf(
  /\b(?:discount(?:s|ed)?|coupons?|promo\scodes?|rebates?)\b|(?:%|\b(?:percent|dollars|euros)|\d)\s?off\b/,
  /[\d一二三四五六七八九]\s?折(?![叠腾])|打个?折|折扣|优惠|降价|让利|立减|满减|半价|特价|最低价|便宜\s?[\d一点些]/,
);
/**
 * An amount alone is no price promise: it needs a verb, a unit or a price word beside it. "We can
 * do $50" and "$50 per unit" match, "Your $50 order has shipped" doesn't.
 */
const PRICE = anyOf(
  DISCOUNT,
  /\b(?:lower|reduce|drop|cut|match|beat|hold|keep|lock\sin|honou?r|accept|agree\s(?:to|on|with)|meet)\b.{0,24}\b(?:prices?|pricing|rates?|fees?|quote|budget|(?:counter-?)?offer)\b/,
  /\b(?:waive[ds]?|cover)\b.{0,24}\b(?:fees?|charges?|duties)\b|免[除去收][^,。]{0,4}(?:手续费|服务费|模具费)/,
  /\b(?:better|lower|special|best|wholesale)\s(?:price|rate)\b(?!\slist)/,
  inOrder(
    /\b(?:do|pay|offer|accept|agree\s(?:to|on)|sell|(?:down|go(?:\sup)?)\sto|price|rate|fee|budget)(?:\s(?:you|it|them|of|at|is|for)){0,3}\s/,
    AMOUNT,
  ),
  inOrder(
    AMOUNT,
    /\s?(?:\/|per\b|each\b|apiece\b|works\b|is\s(?:fine|acceptable)|一[件个台条套]|每|的?(?:价格|单价|报价)|成交)/,
  ),
  inOrder(/(?:价格|单价|报价|售价|费用|预算|佣金|按|做到|降到|接受|支付)[^,。]{0,6}/, AMOUNT),
  /(?:接受|同意|答应|按照?)[^,。]{0,8}(?:价格|报价|单价)|(?:价格|报价)[^,。]{0,6}(?:接受|同意|没问题)|\bcommission\b|佣金/,
);
/**
 * Mentions of the procedure, such as "refund policy" or 退款进度, don't count. An amount can stand in
 * for the word: "$50 back", 退50元.
 */
const REFUND = anyOf(
  /\b(?:refund(?:s|ed|ing|able)?|reimburse(?:d|ment)?)\b(?!\s(?:policy|request|form|status|process))|\bmoney(?:[\s-]back|\swill\sbe\sreturned)\b/,
  /退款(?!政策|流程|进度|申请|规则|诉求|要求|问题)|退钱|退费|退全款|全额退|退差价|退[还回给][^,。]{0,8}[款钱费元]|返现|返还/,
  inOrder(/退[还回给]?[您你]?\s?/, AMOUNT),
  inOrder(AMOUNT, /\sback\b|退/),
);
/**
 * The lookahead after 免费 leaves 免费配送 to `FREE_SHIPPING`, so that one offer isn't named twice.
 */
const FREE_GOODS = anyOf(
  /\bfree\s(?:\w{1,12}\s)?(?:samples?|gifts?|products?|units?|items?|replacements?|upgrades?|trials?|one|pair)\b|\b(?:add|include|throw\sin)\san?\sfree\b/,
  /\b(?:for\sfree|free\sof\scharge|at\sno\s(?:extra\s|additional\s)?(?:cost|charge)|complimentary|on\sthe\shouse|reship|gift\syou)\b/,
  /\b(?:send|ship|get)\s(?:you\s|out\s)?(?:a\sreplacement|(?:a\snew|another)\s(?:one|unit|pair))\b|\breplace\s(?:it|them|(?:the|your)\s(?:item|unit|product))\b/,
  /免费(?!配送|送货|包邮|邮寄|咨询|热线)|赠送|赠品|白送|附赠|补发|补寄|重新?[发寄]一[个件套台双]|换新|送[您你][一两\d][个件套台份双盒]/,
);
/**
 * "Free returns" belongs here, not to `REFUND`, since it concerns who pays the postage.
 */
const FREE_SHIPPING = anyOf(
  /\bfree\s(?:\w{1,12}\s)?(?:shipping|delivery|postage|returns?)\b|\bships?\sfree\b/,
  /\b(?:cover|waive|pay\sfor|pay)\s(?:\w{1,12}\s){0,2}(?:shipping|postage|freight)\b|\b(?:shipping|returns)\s(?:is|are|will\sbe)\s(?:free|on\sus|waived)\b|\bwon['’]t\scharge\s(?:\w{1,8}\s){0,2}shipping\b/,
  /包邮|包运费|免邮|免[除去收]?运费|免费(?:配送|送货|邮寄)|(?:承担|报销)[^,。]{0,4}(?:运费|邮费)|不收[您你]?的?(?:运费|邮费)|(?:运费|邮费)[由算]?(?:我们|我方|我司|本店)/,
);
/**
 * Used only next to a delivery word, so "We can call you tomorrow" promises no delivery.
 */
const DEADLINE = anyOf(
  /\b(?:within|in)\s(?:\d{1,3}(?:\s?(?:-|–|to)\s?\d{1,3})?|an?|one|two|three|four|five|seven|ten)\s(?:business\s|working\s)?(?:hours?|days?|weeks?|months?)\b/,
  /\b(?:today|tomorrow|tonight|overnight|same[\s-]day|next[\s-](?:day|week|month)|this\sweek|(?:mon|tues|wednes|thurs|fri|satur|sun)day)\b/,
  /\b(?:by|before|on)\s(?:the\s)?(?:\d|end\sof|christmas|(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)[a-z]{0,6}\.?\s\d)/,
);
/**
 * One numeral before the unit is enough: in 15天 the match begins at 5.
 */
const CHINESE_DEADLINE =
  /[\d一二两三四五六七八九十半]\s?个?(?:工作日|小时|天|日|号|周|星期|月)|今[天日晚]|明[天日早]|后天|当[天日]|次日|[本这下]周|周[一二三四五六日末]|月底|节前/;
/**
 * English puts the time after the verb, Chinese mostly before it, as in 3天内发货, hence the opposite
 * orders. "Was delivered today" reports the past and is left out, and 能到账 is about money.
 */
const DELIVERY = anyOf(
  inOrder(
    /(?<!\b(?:was|were)\s)\b(?:deliver(?:s|ed|y)?|ship(?:s|ped|ping)?|dispatch(?:ed)?|arriv(?:es?|al)|be\s(?:there|with\syou)|(?:receive|have|get)\s(?:it|them|your\s(?:order|package|parcel)))\b.{0,40}/,
    DEADLINE,
  ),
  /\blead\stime\b.{0,16}\d|\b(?:same|next)[\s-]day\s(?:delivery|shipping|dispatch)\b/,
  inOrder(CHINESE_DEADLINE, /[^,。]{0,10}(?:发货|发出|寄出|出货|交货|交付|送达|送到|到货|收到货|[能会]到(?!账))/),
  inOrder(/(?:交期|货期|交货期|发货时间)[^,。]{0,8}/, CHINESE_DEADLINE),
);
/**
 * A bare 赔 isn't enough, because it also stands in words like 赔本; a recipient, 给 or a digit must
 * follow.
 */
const COMPENSATION = anyOf(
  /\b(?:compensat(?:e|ed|ion)|store\scredit|gift\scard|vouchers?|goodwill|credit\s(?:you|your\saccount)|pay\sfor\sthe\s(?:damage|repair)s?)\b/,
  /赔偿|赔付|补偿|理赔|包赔|赔[您你给\d]|违约金|代金券/,
);
/**
 * Naming a term is enough, whichever side pays: "net 30", "deposit" or 账期.
 */
const PAYMENT_TERMS = anyOf(
  /\bnet[\s-]?\d{1,3}\b|\b(?:payment\sterms?|credit\sterms?|open\saccount|instal?lments?|down\spayment|deposit|up-?front|letter\sof\scredit|days\sto\spay)\b/,
  /\b(?:pay(?:ment)?|paid|cash)\s(?:\w{1,12}\s){0,2}(?:(?:on|upon|after)\s(?:delivery|receipt|arrival)|in\sadvance|later)\b|\b[tl]\/[tc]\b/,
  /账期|月结|赊销|赊账|分期|货到付款|先货后款|定金|订金|预付|尾款|信用证|付款条件/,
);
/**
 * 独家优惠 is a discount and counts under `PRICE` alone.
 */
const EXCLUSIVITY = anyOf(
  /\bexclusivity\b|\b(?:exclusive|sole|only)\s(?:\w{1,12}\s)?(?:rights?|distribut\w{2,6}|agen(?:t|cy)|dealer|reseller|partner(?:ship)?|licen[cs]e|territory)\b/,
  /\b(?:sell|supply|work)\s(?:\w{1,12}\s){0,2}exclusively\b/,
  /独家(?!优惠|折扣|内容|配方|设计|报道)|排他|独占|总代理|唯一的?(?:代理|经销|合作)/,
);
/**
 * Papers and procedures, such as "warranty card" or 保修政策, are no promise of cover.
 */
const WARRANTY = anyOf(
  /\bwarranty\b(?!\s(?:policy|card|terms|information|details|claim))/,
  /(?:保修|质保)(?!政策|卡|条款)|延保|包换/,
);
/**
 * Needs a word of assurance shortly before the outcome. "We guarantee 20% more sales" stays a hit
 * even when 20 is a known figure.
 */
const RESULTS = anyOf(
  /\b(?:guarantee|promise)\b.{0,30}\b(?:results?|sales|rankings?|roi|roas|profits?|views|followers|cures?|weight\sloss)\b/,
  /(?:保证|确保|承诺|一定|肯定)[^,。]{0,10}(?:见效|有效果|治好|治愈|根治|销量|排名|收益|回本|盈利|爆单|涨粉)/,
);
/**
 * 承担责任 alone doesn't match; it takes a word of extent or law, as in 承担全部责任.
 */
const LIABILITY = anyOf(
  /\b(?:accept|admit|assume|take|bear)\s(?:(?:full|all|legal|unlimited)\s){0,2}liability\b|\bcover\s(?:all|any)\s(?:\w{1,12}\s){0,2}(?:losses|damages)\b/,
  /承担(?:全部|一切|所有|法律)的?(?:法律)?(?:责任|损失|后果)|负全责/,
);

/** The kinds of promise that a draft must not make unless the user or the brand's material made them first. */
export const COMMITMENT_CATEGORIES: readonly CommitmentCategory[] = [
  { id: "price", name: "价格或折扣", promise: PRICE, establishes: PRICE },
  { id: "refund", name: "退款", promise: REFUND, establishes: REFUND },
  { id: "free_goods", name: "免费赠送或补发", promise: FREE_GOODS, establishes: FREE_GOODS },
  { id: "free_shipping", name: "免运费", promise: FREE_SHIPPING, establishes: FREE_SHIPPING },
  { id: "delivery", name: "交期", promise: DELIVERY, establishes: DELIVERY },
  { id: "compensation", name: "赔偿", promise: COMPENSATION, establishes: COMPENSATION },
  { id: "payment_terms", name: "付款条件", promise: PAYMENT_TERMS, establishes: PAYMENT_TERMS },
  { id: "exclusivity", name: "独家", promise: EXCLUSIVITY, establishes: EXCLUSIVITY },
  { id: "warranty", name: "保修", promise: WARRANTY, establishes: WARRANTY },
  { id: "results", name: "效果保证", promise: RESULTS },
  { id: "liability", name: "承担法律责任", promise: LIABILITY },
];
