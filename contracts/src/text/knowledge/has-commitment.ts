import { anyOf } from "../any-of.ts";
import { normalizedTextOf } from "../lenient.ts";
import { AMOUNT } from "../money-words.ts";
import { outwardSentences } from "../sentences.ts";

/** A promise even without a figure. */
const COMMITMENT_ABSOLUTE_RE = anyOf(
  /\b(?:guarantee[ds]?|we promise|lifetime warranty|full refund|money[\s-]back|no questions asked|free (?:shipping|returns?|replacements?)|unconditional(?:ly)?)\b/,
  /(?<!不|不能|无法|不敢)(?:保证(?!金)|承诺|包邮)|无条件|无理由退|终身(?:保修|质保)|全额退|包退|包换|假一赔|永久免费|免费(?:退|换|补发|维修)/,
);
/** A promise once it has a figure. */
const COMMITMENT_WORD_RE = anyOf(
  /\b(?:refund\w{0,4}|returns?|exchanges?|replace\w{0,5}|warranty|compensat\w{1,3}|discounts?|off|coupons?|credit|deliver\w{0,3}|ship\w{0,4}|dispatch\w{0,2}|arrives?)\b/,
  /退款|退货|退换|换货|补发|赔|补偿|保修|质保|折|优惠|返现|发货|送达|到货|到账|交货|交期/,
);
const COMMITMENT_QUANTITY_RE = anyOf(
  AMOUNT,
  /\d\s?(?:%|percent\b)|\b(?:\d{1,4}|one|two|three|five|seven|ten|thirty)[\s-]?(?:business\s|working\s)?(?:hours?|days?|weeks?|months?|years?)\b/,
  /[\d一二两三四五六七八九十半]\s?个?(?:工作日|小时|天|日内|周|折|倍)|[\d一两三六半]\s?个月|(?<!\d\d)[\d一两三五十半]\s?年/,
);

/** Whether a text promises anything at all, whoever said it first. `commitmentHits` judges a draft's promises. */
export function hasCommitment(text: string): boolean {
  return outwardSentences(text)
    .map(normalizedTextOf)
    .some(
      (sentence) =>
        COMMITMENT_ABSOLUTE_RE.test(sentence) ||
        (COMMITMENT_WORD_RE.test(sentence) && COMMITMENT_QUANTITY_RE.test(sentence)),
    );
}
