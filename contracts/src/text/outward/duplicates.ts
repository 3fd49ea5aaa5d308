import type { OutwardHit } from "../../outward-check.ts";
import { hasCjk } from "../cjk.ts";
import { normalizedTextOf, textOf, textsOf } from "../lenient.ts";

const STOP_WORDS = new Set(
  [
    "the and for you your our are was were with that this these those have has had will would can could from but",
    "its they them their there here also just very please about into than then been",
    "我们 你们 他们 您的 你的 我的 们的 这个 那个 一个 一下 可以 如果 因为 所以 但是 以及 已经 就是",
  ].flatMap((line) => line.split(" ")),
);
const WORD = /[\p{L}\p{N}]+/gu;
const SHORTEST_WORD = 3;
const SHORTEST_CJK_KEY = 10;
const SHORTEST_KEY = 20;
const FEWEST_WORDS = 6;
const LEAST_OVERLAP = 0.85;
/** How far back a reworded twin is looked for, so that a huge text is not compared pair by pair. */
const SENTENCES_COMPARED = 200;

/** An English word without its commonest endings. */
export function stem(word: string): string {
  const whole = textOf(word);
  if (whole.length > 5 && whole.endsWith("ing")) return whole.slice(0, -3);
  if (whole.length > 4 && (whole.endsWith("ed") || whole.endsWith("es"))) return whole.slice(0, -2);
  if (whole.length > 3 && whole.endsWith("s") && !whole.endsWith("ss")) return whole.slice(0, -1);
  return whole;
}

/** The words that carry a text's meaning: stems, and for Chinese every pair of neighbouring characters. */
export function tokens(text: string): Set<string> {
  const words = new Set<string>();
  for (const run of runsOf(text)) {
    if (hasCjk(run)) {
      for (const pair of cjkPairs(run)) if (!STOP_WORDS.has(pair)) words.add(pair);
    } else if (run.length >= SHORTEST_WORD && !STOP_WORDS.has(run) && /\P{N}/u.test(run)) {
      words.add(stem(run));
    }
  }
  return words;
}

/** One hit for each sentence that repeats an earlier one, word for word or nearly. Short ones may repeat. */
export function duplicateSentences(sentences: readonly string[]): OutwardHit[] {
  return textsOf(sentences).flatMap(duplicateFinder());
}

/** Takes the sentences of one text in turn. */
export function duplicateFinder(): (sentence: string) => OutwardHit[] {
  const seen = new Set<string>();
  const reported = new Set<string>();
  const earlier: Set<string>[] = [];
  return (sentence) => {
    const key = runsOf(sentence).join("");
    if (key.length < (hasCjk(sentence) ? SHORTEST_CJK_KEY : SHORTEST_KEY) || reported.has(key)) return [];
    const words = tokens(sentence);
    if (seen.has(key) || earlier.some((other) => nearlySame(words, other))) {
      reported.add(key);
      return [{ kind: "duplicate", quote: sentence, sentence, message: "这句和前面那句重复了，删掉一句" }];
    }
    seen.add(key);
    if (earlier.push(words) > SENTENCES_COMPARED) earlier.shift();
    return [];
  };
}

function runsOf(text: string): string[] {
  return normalizedTextOf(text).toLowerCase().match(WORD) ?? [];
}

function cjkPairs(run: string): string[] {
  const characters = Array.from(run).filter(hasCjk);
  return characters.slice(1).map((character, index) => `${characters[index]}${character}`);
}

function nearlySame(a: Set<string>, b: Set<string>): boolean {
  if (a.size < FEWEST_WORDS || b.size < FEWEST_WORDS) return false;
  const shared = a.intersection(b).size;
  return shared / (a.size + b.size - shared) >= LEAST_OVERLAP;
}
