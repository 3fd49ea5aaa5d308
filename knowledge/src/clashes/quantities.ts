import { anyWord, rounded } from "../fingerprints/fact-text.ts";

export interface Quantity {
  /** A currency, a unit of measure, or "n" for a bare number. */
  unit: string;
  value: number;
  /** As it was written. */
  raw: string;
}

export const BARE_NUMBER = "n";

const UNITS: [words: string, unit: string, factor?: number][] = [
  ["mAh", "mAh"],
  ["Wh", "Wh"],
  ["MP", "MP"],
  ["万像素", "MP", 0.01],
  ["千克 公斤 kg", "g", 1000],
  ["克 g", "g"],
  ["毫米 mm", "mm"],
  ["厘米 cm", "mm", 10],
  ["英寸 inch inches", "inch"],
  ["尼特 nit nits", "nit"],
  ["赫兹 Hz", "Hz"],
  ["fps 帧", "fps"],
  ["ppi", "ppi"],
  ["TB", "GB", 1024],
  ["GB", "GB"],
  ["MB", "GB", 1 / 1024],
  ["Mbps", "Mbps"],
  ["个小时 小时 hour hours h", "min", 60],
  ["分钟 min", "min"],
  ["天 day days", "day"],
  ["个月", "month"],
  ["年", "month", 12],
  ["° 度", "°"],
  ["%", "%"],
  ["瓦 W", "W"],
  ["伏 V", "V"],
  ["K", "K"],
  ["元 块", "CNY"],
  ["美元 USD", "USD"],
  ["欧元 EUR", "EUR"],
];
const UNIT_WORDS = new Map(
  UNITS.flatMap(([words, unit, factor = 1]) =>
    words.split(" ").map((word) => [word.toLowerCase(), { unit, factor }] as const),
  ),
);
const CURRENCY_SIGNS = new Map(Object.entries({ $: "USD", "¥": "CNY", "€": "EUR" }));

const NUMBER = String.raw`\d{1,15}(?:,\d{3}(?!\d)){0,4}(?:[.,]\d{1,6})?`;
const UNIT = `(?:${anyWord(UNIT_WORDS.keys())})(?!(?<=[a-z])[a-z])`;
/** A number that follows a letter, a digit or a point is part of a model's name or of another number. */
const QUANTITY = new RegExp(String.raw`(?:([$¥€]) {0,2})?(?<![a-z\d.])(${NUMBER})([ \t]{0,8}(${UNIT}))?`, "gi");

/** In the order of the text. Units of one kind are converted to the same, so that 1.5 kg is 1500 g. */
export function specQuantities(text: string): Quantity[] {
  const plain = text.normalize("NFKC");
  return [...plain.matchAll(QUANTITY)].flatMap((match): Quantity[] => {
    const [whole, sign = "", digits = "", suffix = "", word = ""] = match;
    const value = Number(digits.replace(/,(?=\d{3}(?!\d))/g, "").replace(",", "."));
    const currency = CURRENCY_SIGNS.get(sign);
    if (currency) return [{ unit: currency, value, raw: sign + digits }];
    // A capital G after a number is a network, not grams.
    const known = word === "G" ? undefined : UNIT_WORDS.get(word.toLowerCase());
    if (known) return [{ unit: known.unit, value: rounded(value * known.factor, 4), raw: digits + suffix }];
    const next = plain.charAt(match.index + whole.length - suffix.length);
    return /[a-z\d]/i.test(next) ? [] : [{ unit: BARE_NUMBER, value, raw: digits }];
  });
}

export function withoutQuantities(text: string): string {
  return text.replace(QUANTITY, " ");
}
