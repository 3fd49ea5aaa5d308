import { anyOf, inOrder } from "../any-of.ts";
import { plainWordsOf, textOf } from "../lenient.ts";
import { isBesideCurrency } from "../money-words.ts";

const valuesOf = (words: string[], first: number, step: number): [string, number][] =>
  words.map((word, index) => [word, first + index * step]);

const SMALL = new Map([
  ...valuesOf(Array.from("零一二三四五六七八九"), 0, 1),
  ...valuesOf(Array.from("壹贰叁肆伍陆柒捌玖"), 1, 1),
  ["两", 2],
  ...valuesOf("one two three four five six seven eight nine ten eleven twelve".split(" "), 1, 1),
  ...valuesOf("thirteen fourteen fifteen sixteen seventeen eighteen nineteen".split(" "), 13, 1),
  ...valuesOf("twenty thirty forty fifty sixty seventy eighty ninety".split(" "), 20, 10),
]);
const SCALES = new Map(
  Object.entries({ 十: 10, 拾: 10, 百: 100, 佰: 100, 千: 1e3, 仟: 1e3, 万: 1e4, 亿: 1e8 }).concat(
    Object.entries({ hundred: 100, thousand: 1e3, k: 1e3, million: 1e6 }),
  ),
);

const CHINESE_NUMERAL = /[零一二两三四五六七八九十百千万亿壹贰叁肆伍陆柒捌玖拾佰仟]{1,16}/;
const ENGLISH_WORD = [...SMALL.keys(), ...SCALES.keys()].filter((word) => /^[a-z]{3}/.test(word)).join("|");
const ENGLISH_NUMERAL = new RegExp(String.raw`\b(?:${ENGLISH_WORD})\b(?:(?:[ -]| and )(?:${ENGLISH_WORD})\b){0,8}`);
const SCALED_DIGITS = inOrder(/(?<![\d.]|\d,)\d{1,6}(?:\.\d{1,3})?\s?/, /[百千万亿]{1,2}|(?:k|thousand|million)\b/);
const SPELLED = new RegExp(anyOf(SCALED_DIGITS, CHINESE_NUMERAL, ENGLISH_NUMERAL), "gi");
const PIECE = /[\d.]+|[a-z]+|[^\s-]/g;

// Numerals stand in many everyday words ("一定", "十分", "万一", "one more thing"): only a unit makes one a figure.
const UNIT_AFTER =
  /^(?:折(?![叠腾])|个?(?:工作日|小时|天|周|月)[以之]?内|\s(?:percent|(?:business|working)\sdays?)\b)/i;
const PERCENT_BEFORE = "百分之";
/** "一块" also means "together". */
const TOGETHER = /^一块(?!钱)/;
const UNIT_REACH = 16;

/** The plain words of a text, with its amounts, discounts and deadlines in digits: "五百元", "$5k", "twenty percent". */
export function withFiguresInDigits(prose: string): string {
  return withNumeralsInDigits(prose, UNIT_AFTER);
}

/** The same with amounts, and with the numerals that stand right before a match of `unit`. */
export function withNumeralsInDigits(prose: string, unit: RegExp): string {
  // Normalised, the Chinese comma of "退500，3天内" would group digits.
  const text = plainWordsOf(textOf(prose).replaceAll("，", ", "));
  return text.replace(SPELLED, (written: string, start: number) => {
    const end = start + written.length;
    const after = text.slice(end, end + UNIT_REACH);
    const hasUnit = isBesideCurrency(text, start, end) || unit.test(after) || text.endsWith(PERCENT_BEFORE, start);
    if (!hasUnit || TOGETHER.test(written + after) || text.startsWith(PERCENT_BEFORE, start)) return written;
    return String(numeralValue(written));
  });
}

function numeralValue(written: string): number {
  const isChinese = CHINESE_NUMERAL.test(written);
  const groups: number[] = [];
  let units = 0;
  let lastScale = 1;
  for (const [piece] of written.toLowerCase().matchAll(PIECE)) {
    const scale = SCALES.get(piece);
    if (scale === undefined) {
      // "八五折" is read digit by digit, "twenty-five" is a sum.
      units = (isChinese ? units * 10 : units) + (SMALL.get(piece) ?? (Number(piece) || 0));
      if (piece === "零") lastScale = 1;
      continue;
    }
    // A scale multiplies everything smaller that stands before it: the 二十五 of "二十五万".
    while ((groups.at(-1) ?? Infinity) < scale) units += groups.pop() ?? 0;
    groups.push(Math.round((units || 1) * scale));
    [units, lastScale] = [0, scale];
  }
  // Spoken Chinese leaves out the last scale: "一百五" is 150, where "一百零五" is 105.
  const rest = isChinese && lastScale > 10 ? (units * lastScale) / 10 : units;
  return groups.reduce((sum, group) => sum + group, rest);
}
