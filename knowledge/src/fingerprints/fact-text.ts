const MONTH = "(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)[a-z]{0,6}\\.?";

/** In this order. Every gap is bounded or ends at its own first character, since a whole web page passes here. */
const NOISE = [
  /<[^<>]*>|&[a-z]{2,10};/gi,
  /(?<=\])\([^\s()]*\)/g,
  /https?:\/\/\S*|\bwww\.\S*|(?<![\w.+-])[\w.+-]{1,64}@[\w-]{1,63}(?:\.[\w-]{1,63}){1,8}/gi,
  /[*_#>|`~]+/g,
  // A page's "last updated" changes without its facts, and 3月1日 is no three months.
  /(?<!\d)(?:(?:19|20)\d\d([-/.])\d\d?\1\d\d?|\d\d?([/.])\d\d?\2(?:19|20)\d\d)(?!\d)/g,
  /(?<!\d)(?:(?:19|20)\d\d ?年(?: ?\d\d? ?月(?: ?\d\d? ?[日号])?)?|\d\d? ?月 ?\d\d? ?[日号])/g,
  new RegExp(String.raw`\b(?:${MONTH} \d\d?(?:st|nd|rd|th)?,?|\d\d? ${MONTH}) (?:19|20)\d\d\b`, "gi"),
];

/** Digits with optional thousands commas and decimals, never the tail of a longer number. */
export const NUMBER = String.raw`(?<!\d\.?)(?:\d{1,3}(?:,\d{3}){1,4}(?!\d)|\d{1,15})(?:\.\d{1,6})?`;

const CJK_DIGITS = new Map(
  [...Array.from("零一二三四五六七八九").entries(), [0, "〇"] as const, [2, "两"] as const].map(([value, digit]) => [
    digit,
    value,
  ]),
);
const CJK_PLACES = new Map([
  ["十", 10],
  ["百", 100],
]);

/** The text without markup, addresses and dates, on one line and in lower case. */
export function normalizeFactText(text: string): string {
  const plain = NOISE.reduce((rest, noise) => rest.replace(noise, " "), text.normalize("NFKC"));
  return plain.replace(/\s+/g, " ").trim().toLowerCase();
}

/** Of a text that `NUMBER` matched. */
export function parseAmount(digits: string): number {
  return Number(digits.replaceAll(",", ""));
}

/** Below a thousand. Nothing for a text with any other character. */
export function parseCjkNumber(text: string): number | undefined {
  const numeral = text.trim();
  if (numeral === "") return undefined;
  let total = 0;
  let digit: number | undefined;
  for (const character of numeral) {
    const place = CJK_PLACES.get(character);
    if (place) total += (digit ?? 1) * place;
    else if (!CJK_DIGITS.has(character)) return undefined;
    digit = CJK_DIGITS.get(character);
  }
  return total + (digit ?? 0);
}

export function rounded(value: number, decimals: number): number {
  return Math.round(value * 10 ** decimals) / 10 ** decimals;
}

/** For a pattern that matches any of the words. The longest come first, so that 个月 is found before 月. */
export function anyWord(words: Iterable<string>): string {
  return [...words]
    .sort((a, b) => b.length - a.length)
    .map((word) => RegExp.escape(word))
    .join("|");
}
