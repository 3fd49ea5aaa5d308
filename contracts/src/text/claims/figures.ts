import { textOf } from "../lenient.ts";
import { isBesideCurrency } from "../money-words.ts";

const DATE = /\d{4}-\d{2}-\d{2}|\d{4}\s*年/g;
// A point or comma continues the number only before a digit: "since 2019." ends in a year.
const YEAR = /(?<!\d|\d[.,])(?:19|20)\d\d(?![\d%]|[.,]\d)/g;
const FIGURE = /\d[\d,._]*\d\s*%?|\d\s*%/g;

/** The amounts, counts and percentages of a text as written, each once. Dates, years and lone digits are none. */
export function extractFigures(body: string): string[] {
  const undated = textOf(body)
    .replace(DATE, " ")
    .replace(YEAR, (year: string, index: number, text: string) =>
      isBesideCurrency(text, index, index + year.length) ? year : " ",
    );
  return [...new Set(undated.match(FIGURE)?.map((figure) => figure.replace(/\s/g, "")))];
}
