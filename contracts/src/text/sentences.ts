import { textOf } from "./lenient.ts";

/** A run of end marks with the quotes and brackets that close after it, or a line break. */
const ENDING = /[。！？；!?;.…]+[”’"'」』）)\]]*|[\r\n]/g;
const ALWAYS_ENDS = /[。！？；\r\n]/;
const ABBREVIATION = /(?:^|[^\p{L}.])(?:e\.g|i\.e|mrs?|ms|dr|prof|vs|approx|incl|u\.s|a\.m|p\.m)$/iu;
const LONGEST_ABBREVIATION = 8;
const BLANKS = /\s*/y;
const CONTINUES_A_WORD = /[!-~]/;

/**
 * The sentences of a text, each with its end mark and the blanks after it: joined, they are the text again. A line
 * break ends a sentence too. The marks inside "19.99", "e.g." and an address end none.
 */
export function splitSentences(written: string): string[] {
  const text = textOf(written);
  const sentences: string[] = [];
  let start = 0;
  for (const { 0: marks, index } of text.matchAll(ENDING)) {
    if (index < start || !endsSentence(text, index, marks)) continue;
    BLANKS.lastIndex = index + marks.length;
    BLANKS.test(text);
    sentences.push(text.slice(start, BLANKS.lastIndex));
    start = BLANKS.lastIndex;
  }
  if (start < text.length) sentences.push(text.slice(start));
  return sentences;
}

/** The sentences of a text as the checks read them: trimmed, and without the blank ones. */
export function outwardSentences(text: string): string[] {
  return splitSentences(text)
    .map((sentence) => sentence.trim())
    .filter((sentence) => sentence !== "");
}

function endsSentence(text: string, index: number, marks: string): boolean {
  if (ALWAYS_ENDS.test(marks)) return true;
  if (CONTINUES_A_WORD.test(text.charAt(index + marks.length))) return false;
  return marks !== "." || !ABBREVIATION.test(text.slice(Math.max(0, index - LONGEST_ABBREVIATION), index));
}
