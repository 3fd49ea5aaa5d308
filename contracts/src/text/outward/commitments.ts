import type { OutwardHit } from "../../outward-check.ts";
import { normalizedTextOf, textsOf } from "../lenient.ts";
import { outwardSentences } from "../sentences.ts";
import { COMMITMENT_CATEGORIES } from "./commitment-categories.ts";
import {
  AFFIRMATION,
  CLAUSE_BREAK,
  DENIAL_AFTER,
  DENIAL_BEFORE,
  DENIED_LIST,
  HEDGE,
  LIST_GOES_ON,
  RESERVATION,
  STATEMENT_BREAK,
} from "./commitment-words.ts";
import { numberKey, numbersOf } from "./numbers.ts";
import { withFiguresInDigits } from "./spelled-figures.ts";

export const KNOWN_NUMBER_PREFIX = "n:";
export const KNOWN_CATEGORY_PREFIX = "c:";
export const COMMITMENT_MESSAGE_HEAD = "替你答应了";

const MOST_KNOWN = 400;
const MOST_HITS = 6;
const MOST_NUMBERS_NAMED = 3;
const ANY_NUMBER = /\d[\d,]*(?:\.\d+)?/g;
const DENIAL_REACH = 60;

/** The figures and the kinds of promise that the user's own words and the brand's material support, as keys. */
export function commitmentKnown(texts: readonly (string | null | undefined)[]): string[] {
  const known = new Set<string>();
  for (const text of textsOf(texts)) {
    for (const [written] of withFiguresInDigits(text).matchAll(ANY_NUMBER)) {
      if (known.size >= MOST_KNOWN) break;
      known.add(KNOWN_NUMBER_PREFIX + numberKey(written));
    }
    // The "Do you offer refunds?" of a FAQ may well be answered with no.
    const sentences = outwardSentences(text)
      .map(withFiguresInDigits)
      .filter((sentence) => !sentence.endsWith("?"));
    for (const { id, establishes } of COMMITMENT_CATEGORIES) {
      if (establishes && sentences.some((one) => states(one, establishes))) known.add(KNOWN_CATEGORY_PREFIX + id);
    }
  }
  return [...known].slice(0, MOST_KNOWN);
}

/** The first sentences that promise something which the keys of `commitmentKnown` don't support. */
export function commitmentHits(text: string, known: readonly string[]): OutwardHit[] {
  return outwardSentences(text).flatMap(commitmentFinder(known));
}

/** Takes the sentences of one text in turn, and falls silent after the sixth hit. */
export function commitmentFinder(known: readonly string[]): (sentence: string) => OutwardHit[] {
  const keys = new Set(textsOf(known));
  let found = 0;
  return (sentence) => {
    const hit = found < MOST_HITS ? unsupportedPromise(sentence, keys) : undefined;
    if (!hit) return [];
    found += 1;
    return [hit];
  };
}

function unsupportedPromise(sentence: string, known: ReadonlySet<string>): OutwardHit | undefined {
  const words = unhedged(withFiguresInDigits(sentence));
  const affirmation = AFFIRMATION.exec(words);
  if (!affirmation) return undefined;
  const categories = COMMITMENT_CATEGORIES.filter(({ promise }) => states(words, promise));
  if (categories.length === 0) return undefined;

  const numbers = numbersOf(words);
  const missing = numbers.filter((key) => !known.has(KNOWN_NUMBER_PREFIX + key));
  // Figures in words are mostly small ones, which any source holds by chance: they vouch for no kind of promise.
  const hasDigits = numbers.length > 0 && /\p{Nd}/u.test(sentence);
  const backed =
    missing.length === 0 && (hasDigits || categories.every(({ id }) => known.has(KNOWN_CATEGORY_PREFIX + id)));
  if (backed && categories.every(({ establishes }) => establishes)) return undefined;

  const names = categories.map(({ name }) => name).join("、");
  const figures = missing.length > 0 ? `（${missing.slice(0, MOST_NUMBERS_NAMED).join("、")}）` : "";
  return {
    kind: "commitment",
    quote: affirmation[0],
    sentence: normalizedTextOf(sentence),
    message: `${COMMITMENT_MESSAGE_HEAD}${names}${figures}，你没说过、资料里也没有。发前核实；不是你答应的就改成「我们确认后回复」`,
  };
}

/** What a sentence says firmly. In "We'll refund you, and I'll check on the parcel" only the parcel is left open. */
function unhedged(sentence: string): string {
  if (RESERVATION.test(sentence)) return "";
  return sentence
    .split(STATEMENT_BREAK)
    .filter((statement) => !HEDGE.test(statement))
    .join(",");
}

/** Whether the sentence names the thing somewhere without denying it. */
function states(sentence: string, thing: RegExp): boolean {
  for (let from = 0; from < sentence.length;) {
    const match = thing.exec(sentence.slice(from));
    if (!match) return false;
    const start = from + match.index;
    from = start + match[0].length;
    const before = sentence.slice(Math.max(0, start - DENIAL_REACH), start);
    if (!isDenied(before, sentence.slice(from, from + DENIAL_REACH))) return true;
  }
  return false;
}

function isDenied(before: string, after: string): boolean {
  // The colon of "Refunds: not available" ends no clause.
  const [clauseAfter = ""] = after.replace(/^:/, " ").split(CLAUSE_BREAK, 1);
  return (
    DENIAL_BEFORE.test(before.split(CLAUSE_BREAK).at(-1) ?? "") ||
    DENIAL_AFTER.test(clauseAfter) ||
    (DENIED_LIST.test(before) && LIST_GOES_ON.test(after))
  );
}
