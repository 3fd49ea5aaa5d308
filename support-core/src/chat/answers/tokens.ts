import { normalizedTextOf } from "@plenvaro/contracts/text";
import { EN_STOP, ZH_STOP } from "./stop-words.ts";

const NUMBER = /\p{Nd}+(?:[.,]\p{Nd}+)?/gu;
const LATIN_WORD = /\p{Script=Latin}[\p{Script=Latin}'-]*/gu;
const CHINESE_RUN = /[\u4e00-\u9fff]+/g;
/** Kana, Cyrillic, Hangul, Arabic and the like. */
const OTHER_WORD = /[[\p{L}\p{M}]--[\p{Script=Latin}\p{Script=Han}]]{2,}/gv;

/** What a text is about: its words and numbers, and each pair of neighbouring Chinese characters. */
export function chatTokens(written: string): Set<string> {
  const text = normalizedTextOf(written).toLowerCase().replaceAll("’", "'");
  const words = (text.match(LATIN_WORD) ?? []).filter((word) => word.length > 1 && !EN_STOP.has(word));
  const numbers = (text.match(NUMBER) ?? []).map((number) => number.replace(",", ""));
  const pairs = (text.match(CHINESE_RUN) ?? []).flatMap(pairsOf).filter((pair) => !ZH_STOP.has(pair));
  return new Set([...words, ...numbers, ...pairs, ...(text.match(OTHER_WORD) ?? [])]);
}

function pairsOf(run: string): string[] {
  if (run.length === 1) return [run];
  return Array.from({ length: run.length - 1 }, (_, start) => run.slice(start, start + 2));
}

/** The share of the first set that the second one holds. */
export function coverageOf(tokens: ReadonlySet<string>, source: ReadonlySet<string>): number {
  return tokens.size === 0 ? 0 : tokens.intersection(source).size / tokens.size;
}

/** What two sets share, out of all that either holds. */
export function similarityOf(one: ReadonlySet<string>, other: ReadonlySet<string>): number {
  const all = one.union(other).size;
  return all === 0 ? 0 : one.intersection(other).size / all;
}
