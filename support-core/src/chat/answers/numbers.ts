import { anyOf, withNumeralsInDigits } from "@plenvaro/contracts/text";
import { withCountsInDigits } from "./number-words.ts";

const NUMBER = /\d+(?:[.,]\d+)*/g;
/** "1,299", "1,234,567" or "1.234.567". "1.299" can be either, and stays what English makes of it. */
const GROUPED = /^\d{1,3}(?:,\d{3}|([.,])\d{3}(?:\1\d{3})+)$/;
const VERSION = /^\d+(?:\.\d+){2,}$/;
/** Makes a figure of the numeral before it: "七天", "two-year". */
const MEASURE_AFTER = anyOf(
  /^个?(?:工作日|小时|分钟|天|日(?!常)|周|星期|月|年|折(?![叠腾])|米|厘米|毫米|公斤|千克|克|升)/,
  /^[\s-](?:percent|(?:(?:business|working|calendar)\s)?(?:minute|hour|day|week|month|year)s?)\b/,
  /^[\s-](?:inch(?:es)?|feet|foot|(?:centi|milli)?met(?:er|re)s?|cm|mm|kilo(?:gram)?s?|kg|grams?|lit(?:er|re)s?)\b/,
);

/** The numbers of a text, each once and in one spelling: "1,299.50", "1.299,50" and "1299.5" are the same. */
export function chatNumbers(written: string): Set<string> {
  const text = withCountsInDigits(withNumeralsInDigits(written, MEASURE_AFTER)).replace(/(?![0-9])\p{Nd}/gu, digitOf);
  return new Set((text.match(NUMBER) ?? []).map(numberIn));
}

function numberIn(written: string): string {
  if (GROUPED.test(written)) return written.replace(/[.,]/g, "");
  if (VERSION.test(written)) return written;
  const [, whole = written, decimals = ""] = /^(.*)[.,](\d+)$/.exec(written) ?? [];
  const fraction = decimals.replace(/0+$/, "");
  return whole.replace(/[.,]/g, "").replace(/^0+(?=\d)/, "") + (fraction && `.${fraction}`);
}

/** Every script keeps its ten digits in a row, from zero on. */
function digitOf(character: string): string {
  let zero = character.codePointAt(0) ?? 0;
  while (/\p{Nd}/u.test(String.fromCodePoint(zero - 1))) zero -= 1;
  return String(((character.codePointAt(0) ?? 0) - zero) % 10);
}
