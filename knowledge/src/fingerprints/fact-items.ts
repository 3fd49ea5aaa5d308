/*
 * Finds durations, percentages and the paying side in normalized text, and gives every kind of
 * fact a string key by which facts are compared. Patterns do the finding, and a value outside its
 * plausible range is dropped, not clamped. Money and currency are only typed and keyed here, as
 * their items come from elsewhere. `factItemKey` and `describeFactKeyZh` share one key layout and
 * must change together.
 */
import { anyWord, NUMBER, parseAmount, parseCjkNumber, rounded } from "./fact-text.ts";

type DurationUnit = "day" | "month" | "year";

/** A hard fact that a text states. */
export type FactItem =
  | { kind: "duration"; unit: DurationUnit; n: number }
  | { kind: "money"; currency: string; amount: number }
  | { kind: "percent"; n: number }
  | { kind: "currency"; currency: string }
  | { kind: "responsibility"; flag: string };

export type FactCategory = FactItem["kind"];

/**
 * `diffFactFingerprints` walks this list, so it sets the order of the reported categories, and a
 * kind left out of it would never be compared.
 */
export const FACT_CATEGORIES: readonly FactCategory[] = ["duration", "money", "percent", "currency", "responsibility"];

/**
 * The multiplier converts to the unit beside it, so "2 weeks" and "14 days" both give 14 days.
 * Working days count like calendar days. Months and years are not converted: "12 months" and "1
 * year" remain different facts.
 */
const DURATIONS: [words: string, unit: DurationUnit, multiplier: number][] = [
  ["hour|hours|hr|hrs|小时|个小时", "day", 1 / 24],
  ["day|days|calendar day|calendar days|天|日|自然日|个自然日", "day", 1],
  ["business day|business days|working day|working days|工作日|个工作日", "day", 1],
  ["week|weeks|周|星期|个星期", "day", 7],
  ["month|months|月|个月", "month", 1],
  ["year|years|yr|yrs|年", "year", 1],
];
const DURATION_WORDS = new Map(
  DURATIONS.flatMap(([words, unit, multiplier]) =>
    words.split("|").map((word) => [word, { unit, multiplier }] as const),
  ),
);
const LONGEST_PLAUSIBLE: Record<DurationUnit, number> = { day: 3650, month: 120, year: 50 };

/** 5日元 is an amount of yen. */
const DURATION = new RegExp(
  `(${NUMBER})[ -]?(${anyWord(DURATION_WORDS.keys())})(?!(?<=[a-z])[a-z]|(?<=[日月])元)`,
  "g",
);
/**
 * Either the first group holds digits or the second a Chinese numeral, never both.
 */
const PERCENT = new RegExp(`(${NUMBER}) ?(?:%|percent\\b)|百分之([零〇一二两三四五六七八九十百]{1,8})`, "g");

/**
 * The keys become the flags in fact keys. The patterns have no "g" flag, so `test` keeps no
 * position from one text to the next.
 */
const RESPONSIBILITIES = Object.entries({
  buyer:
    /(?:买家|客户|顾客|用户|买方)(?:自行|需|需要)?(?:承担|支付|负担)|运费自理|\b(?:buyers?|customers?|you) (?:pays?|(?:is|are) responsible for)\b|\bat (?:your|the (?:buyer|customer)'s)(?: own)? (?:expense|cost)\b/,
  seller:
    /(?:卖家|商家|我们|我方|本店|卖方)(?:来|会)?(?:承担|支付|负担)|(?<!不)包邮|免运费|\b(?:we|sellers?)(?: will)? (?:pays?|covers?|(?:is|are) responsible for)\b|\bat our (?:expense|cost)\b|\b(?:free|prepaid) (?:shipping|returns?)\b/,
});

/** Like the others here, it takes a text that `normalizeFactText` gave. */
export function extractDurations(text: string): FactItem[] {
  return [...text.matchAll(DURATION)].flatMap(([, digits = "", word = ""]): FactItem[] => {
    const { unit = "day", multiplier = 1 } = DURATION_WORDS.get(word) ?? {};
    // "36 hours" gives 1.5 days and "1 hour" 0.04. What rounds to 0 is dropped below, as is "100
    // years", which exceeds the limit of 50.
    const n = rounded(parseAmount(digits) * multiplier, 2);
    return n > 0 && n <= LONGEST_PLAUSIBLE[unit] ? [{ kind: "duration", unit, n }] : [];
  });
}

export function extractPercent(text: string): FactItem[] {
  return [...text.matchAll(PERCENT)].flatMap(([, digits, numeral = ""]): FactItem[] => {
    // 百分之十五 has no digits and is parsed as 15. A numeral that can't be parsed becomes 0 and is
    // dropped, just like a stated 0%.
    const n = rounded(digits === undefined ? (parseCjkNumber(numeral) ?? 0) : parseAmount(digits), 1);
    return n > 0 && n <= 100 ? [{ kind: "percent", n }] : [];
  });
}

/** Who pays. */
export function extractResponsibility(text: string): FactItem[] {
  // At most one item for each side, however often it is mentioned; a text can name both.
  return RESPONSIBILITIES.filter(([, words]) => words.test(text)).map(([flag]) => ({ kind: "responsibility", flag }));
}

/** Begins with the item's category. */
export function factItemKey(item: FactItem): string {
  switch (item.kind) {
    case "duration":
      return `duration:${item.unit}:${item.n}`;
    case "money":
      return `money:${item.currency}:${item.amount}`;
    case "percent":
      return `percent:${item.n}`;
    case "currency":
      return `currency:${item.currency}`;
    case "responsibility":
      return `responsibility:${item.flag}`;
  }
}

/** A key in words for people. */
export function describeFactKeyZh(key: string): string {
  // Only durations and money fill `b`: "duration:day:14" reads 期限 14天. A key of an unknown kind
  // comes back unchanged.
  const [kind, a = "", b = ""] = key.split(":");
  switch (kind) {
    case "duration":
      return `期限 ${b}${a === "day" ? "天" : a === "month" ? "个月" : "年"}`;
    case "money":
      return `金额 ${a} ${b}`;
    case "percent":
      return `比例 ${a}%`;
    case "currency":
      return `币种 ${a}`;
    case "responsibility":
      return `责任方 ${a}`;
    default:
      return key;
  }
}
