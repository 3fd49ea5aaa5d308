/*
 * Finds amounts of money and bare currency names in a text and returns them as fact items. One
 * regular expression, built from codes, signs and words in lower case, drives the search, so the
 * text has to be in lower case too. extractMoney runs first, and extractStandaloneCurrency then
 * searches the rest that it leaves.
 */
import type { FactItem } from "./fact-items.ts";
import { anyWord, NUMBER, parseAmount } from "./fact-text.ts";

/** "¥" in a text that doesn't say whether it means yuan or yen. */
const AMBIGUOUS_YEN = "CNY_OR_JPY";

const CODES = ["usd", "eur", "gbp", "cny", "jpy", "cad", "aud", "hkd", "sgd", "chf", "krw"];
const SYMBOLS = new Map(
  Object.entries({
    us$: "USD",
    ca$: "CAD",
    au$: "AUD",
    hk$: "HKD",
    $: "USD",
    "€": "EUR",
    "£": "GBP",
    "¥": AMBIGUOUS_YEN,
  }),
);
const WORDS = new Map(
  Object.entries({
    USD: "美元 美金 dollar dollars",
    EUR: "欧元 euro euros",
    GBP: "英镑",
    CNY: "元 块钱 人民币 rmb yuan",
    JPY: "日元 円 yen",
    HKD: "港元 港币",
    CAD: "加元",
    AUD: "澳元",
  }).flatMap(([code, words]) => words.split(" ").map((word) => [word, code] as const)),
);

const CODE = `(?<![a-z])(?:${CODES.join("|")})(?![a-z])`;
const SYMBOL = anyWord(SYMBOLS.keys());
const WORD = `(?:${anyWord(WORDS.keys())})(?!(?<=[a-z])[a-z])`;
/**
 * In "20 $30" the sign belongs to 30: after a number, a sign counts only where no digit follows
 * it.
 */
const MONEY = new RegExp(
  `(${SYMBOL}|${CODE}) ?(${NUMBER})(?: ?(${CODE}|${WORD}))?|(${NUMBER}) ?(${CODE}|${WORD}|(?:${SYMBOL})(?! ?\\d))`,
  "g",
);
/**
 * WORD stays out, so "dollars" without a number gives no item.
 */
const NAMED_CURRENCY = new RegExp(`${CODE}|${SYMBOL}`, "g");

export interface MoneyInText {
  items: FactItem[];
  /** The text with a blank in place of each amount. */
  rest: string;
  hasAmbiguousYen: boolean;
}

/** A currency after the number says more than a sign before it: "$20 CAD". */
export function extractMoney(text: string): MoneyInText {
  const yen = yenMeantIn(text);
  const amounts = [...text.matchAll(MONEY)].map(([, before, digits, closer, bareDigits = "", after]) => ({
    kind: "money" as const,
    currency: currencyOf(closer ?? before ?? after ?? "", yen),
    amount: parseAmount(digits ?? bareDigits),
  }));
  const hasAmbiguousYen = amounts.some(({ currency }) => currency === AMBIGUOUS_YEN);
  return { items: amounts, rest: text.replace(MONEY, " "), hasAmbiguousYen };
}

/** The currencies that are named apart from any amount. */
export function extractStandaloneCurrency(text: string, { rest, hasAmbiguousYen }: MoneyInText): FactItem[] {
  // The whole text decides, since rest has lost the words inside amounts: in "5 rmb or ¥" only "¥"
  // is left, and "rmb" makes it CNY.
  const yen = yenMeantIn(text);
  const named = [...rest.matchAll(NAMED_CURRENCY)].map(([name]) => currencyOf(name, yen));
  return [...named, ...(hasAmbiguousYen ? [AMBIGUOUS_YEN] : [])].map((currency) => ({ kind: "currency", currency }));
}

function currencyOf(name: string, yen: string): string {
  const code = SYMBOLS.get(name) ?? WORDS.get(name) ?? name.toUpperCase();
  return code === AMBIGUOUS_YEN ? yen : code;
}

function yenMeantIn(text: string): string {
  // Tested first, so a text that names both currencies reads as JPY.
  if (/日元|円|\b(?:yen|jpy)\b/.test(text)) return "JPY";
  return /人民币|\b(?:rmb|cny|yuan)\b/.test(text) ? "CNY" : AMBIGUOUS_YEN;
}
