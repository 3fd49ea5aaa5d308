import { normalizedTextOf } from "../lenient.ts";
import { isBesideCurrency } from "../money-words.ts";

// Only a comma after a digit continues a number: the Chinese comma of "好的，500元" is a plain one once normalised.
const NUMBER = /(?<![#\d.]|\d,)\d[\d,]*(?:\.\d+)?/g;
const LOOK_BACK = 8;
const ORDER_LABEL = /(?:order|单号|订单)\s*#?\s*$/i;
const LATIN_LETTER = /\p{Script=Latin}$/u;
const CURRENCY_CODE = /(?:usd|eur|gbp|rmb|cny|us)$/i;
const YEAR = /^(?:19|20)\d\d,?$/;

/** One key for one amount, however it is written: "1,200.50" and "1200.5" are the same. */
export function numberKey(written: string): string {
  const [whole = "", decimals = ""] = written.replaceAll(",", "").split(".");
  let end = decimals.length;
  while (decimals[end - 1] === "0") end -= 1;
  return end === 0 ? whole : `${whole}.${decimals.slice(0, end)}`;
}

/** The keys of the numbers that a sentence could promise. Order numbers, model numbers and years are none. */
export function numbersOf(sentence: string): string[] {
  const text = normalizedTextOf(sentence);
  const keys = new Set<string>();
  for (const { 0: written, index } of text.matchAll(NUMBER)) {
    const before = text.slice(Math.max(0, index - LOOK_BACK), index);
    if (ORDER_LABEL.test(before)) continue;
    if (LATIN_LETTER.test(before) && !CURRENCY_CODE.test(before)) continue;
    if (YEAR.test(written) && !isBesideCurrency(text, index, index + written.length)) continue;
    keys.add(numberKey(written));
  }
  return [...keys];
}
