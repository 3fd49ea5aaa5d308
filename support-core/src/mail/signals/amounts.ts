import { inOrder } from "@plenvaro/contracts/text";

export interface Amount {
  value: number;
  currency?: string;
}

const NUMBER = /(\d{1,3}(?:[.,' \u00a0\u202f]\d{3}){1,4}(?:[.,]\d{1,2})?(?!\d)|\d{1,12}(?:[.,]\d{1,2})?(?!\d))/;
const CODE = /(?:usd|eur|gbp|cny|jpy|cad|aud|chf|brl|mxn|sek|pln|hkd|sgd|inr)/;
const CURRENCY_GROUP = new RegExp(`\\b(${CODE.source})(?![a-z])`, "i");

const AMOUNT_PATTERNS: readonly { re: RegExp; currency?: string }[] = [
  { re: inOrder(/\bR\$\s?/, NUMBER), currency: "BRL" },
  { re: inOrder(/\b(?:CA|C)\$\s?/, NUMBER), currency: "CAD" },
  { re: inOrder(/\bAU?\$\s?/, NUMBER), currency: "AUD" },
  { re: inOrder(/\bHK\$\s?/, NUMBER), currency: "HKD" },
  { re: inOrder(/\$\s?/, NUMBER), currency: "USD" },
  { re: inOrder(/€\s?/, NUMBER), currency: "EUR" },
  { re: inOrder(NUMBER, /\s?(?:€|euros?\b)/), currency: "EUR" },
  { re: inOrder(/£\s?/, NUMBER), currency: "GBP" },
  { re: inOrder(NUMBER, /\s?(?:£|pounds?\b)/), currency: "GBP" },
  { re: inOrder(/\b/, CODE, /\s?/, NUMBER) },
  { re: inOrder(NUMBER, /\s?/, CODE, /\b/) },
  { re: inOrder(NUMBER, /\s?(?:\$|(?:us )?dollars?\b|bucks\b|美元|美金)/), currency: "USD" },
  { re: inOrder(NUMBER, /\s?(?:円|日元|日圆|yen\b)/), currency: "JPY" },
  { re: inOrder(NUMBER, /\s?(?:reais\b|real\b)/), currency: "BRL" },
  { re: inOrder(NUMBER, /\s?(?:欧元|歐元)/), currency: "EUR" },
  { re: inOrder(NUMBER, /\s?(?:元(?![旦宵月年素])|块钱?|塊錢?|人民币|rmb\b)/), currency: "CNY" },
  // The same sign stands for yuan and for yen.
  { re: inOrder(/[¥￥]\s?/, NUMBER) },
];

/** The first sum of money that a text names. */
export function extractAmount(text: string): Amount | undefined {
  for (const { re, currency } of AMOUNT_PATTERNS) {
    const match = re.exec(text);
    const value = match?.[1] === undefined ? Number.NaN : parseNumber(match[1]);
    if (!match || !Number.isFinite(value)) continue;
    const code = currency ?? CURRENCY_GROUP.exec(match[0])?.[1]?.toUpperCase();
    return { value, ...(code && { currency: code }) };
  }
  return undefined;
}

/**
 * Of two different marks the last is the decimal one. A single one before exactly three digits groups thousands, since
 * no price has three decimals: "1,299" and "1.299" are the same, and "12,50" is 12.5.
 */
function parseNumber(written: string): number {
  const digits = written.replace(/[' \u00a0\u202f]/g, "");
  const decimals = /[.,](\d{1,2})$/.exec(digits)?.[1] ?? "";
  const whole = decimals ? digits.slice(0, -decimals.length - 1) : digits;
  return Number(`${whole.replace(/[.,]/g, "")}.${decimals || "0"}`);
}
