import { isBesideCurrency } from "../money-words.ts";
import { withFiguresInDigits } from "./spelled-figures.ts";

// A comma continues a number only after a digit, and the last point of an ellipsis is no decimal one.
const NUMBER = /(?<![#\d]|\d,|(?<!\.)\.)\d[\d,]*(?:\.\d+)?/g;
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

/**
 * The keys of the numbers that a sentence could promise. Order numbers, model numbers and years are none, but beside a
 * currency every number is an amount.
 */
export function numbersOf(sentence: string): string[] {
  const text = withFiguresInDigits(sentence);
  const keys = new Set<string>();
  for (const { 0: written, index } of text.matchAll(NUMBER)) {
    const before = text.slice(Math.max(0, index - LOOK_BACK), index);
    const isModel = LATIN_LETTER.test(before) && !CURRENCY_CODE.test(before);
    const namesSomething = isModel || ORDER_LABEL.test(before) || YEAR.test(written);
    if (!namesSomething || isBesideCurrency(text, index, index + written.replace(/,$/, "").length))
      keys.add(numberKey(written));
  }
  return [...keys];
}
