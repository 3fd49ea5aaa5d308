import { anyOf, inOrder } from "./any-of.ts";

const CODE = /usd|eur|gbp|rmb|cny|jpy|cad|aud|hkd/;
const LEADING_CURRENCY = anyOf(/[$€£¥￥]/, inOrder(/\b/, anyOf(CODE, /us(?=\d)/)), /人民币|美元|美金|欧元|英镑/);
const TRAILING_CURRENCY = anyOf(
  /[$€£¥￥](?! ?\d)|美元|美金|欧元|英镑|日元|港币|港元|加元|澳元|人民币|元(?![旦宵月年素])|块|刀/,
  inOrder(CODE, /\b(?! ?\d)/),
  /(?:dollars?|bucks|euros?|pounds|yuan|yen)\b/,
);
const NUMBER = /\d[\d,.]{0,15}/;
const REACH = 12;
const CURRENCY_BEFORE = inOrder(LEADING_CURRENCY, /\s?$/);
const CURRENCY_AFTER = inOrder(/^\s?[万千]?/, TRAILING_CURRENCY);

/** An amount of money as people write it: "$50", "USD 1,200", "500元", "20 euros". */
export const AMOUNT = anyOf(
  inOrder(LEADING_CURRENCY, /\s?/, NUMBER),
  inOrder(NUMBER, /\s?[万千k]?\s?/, TRAILING_CURRENCY),
);

/** Whether a currency stands right before or after the stretch from `start` to `end`. */
export function isBesideCurrency(text: string, start: number, end: number): boolean {
  return (
    CURRENCY_BEFORE.test(text.slice(Math.max(0, start - REACH), start)) ||
    CURRENCY_AFTER.test(text.slice(end, end + REACH))
  );
}
