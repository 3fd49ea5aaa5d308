import { DICTATION, NEXT_STEP } from "../words/commands.ts";

export interface Clause {
  text: string;
  /** Its number in the person's list. */
  number?: number;
}

const NUMERALS = "一二三四五六七八九十";
const FIRST_CIRCLED = "①".charCodeAt(0);
const MARKER_INSIDE = /(?<=^|[\s，,；;。])(?=(?:\d{1,2}|[一二三四五六七八九十])(?:[.．]\s|[、)）]))|(?=[①-⑳])/g;
const CLAUSE_END = /[\n\r。！？；]|[!?;](?=\s|$)/;
// A point before a digit is a decimal point: "3.5折" has no list marker.
const LEADING_MARKER = /^(?:(\d{1,2}|[一二三四五六七八九十])(?:[.．](?!\d)|[、)）])|([①-⑳]))/;
// A comma or point between two digits, or inside an address, ends nothing.
const PHRASE_END = /[，～~…]|,(?!\d)|(?<!\d),|\.(?=\s|$)|\s[-–—]\s|——/;

export function clausesOf(text: string): Clause[] {
  return text
    .replace(MARKER_INSIDE, "\n")
    .split(CLAUSE_END)
    .map((piece) => clauseOf(piece.trim()))
    .filter((clause) => clause.text !== "");
}

/** The stretches of a clause that could each be a command. */
export function phrasesOf(clause: string): string[] {
  return clause
    .split(PHRASE_END)
    .flatMap(stepsOf)
    .map((phrase) => phrase.trim().replace(/\s+/g, " "))
    .filter((phrase) => phrase !== "");
}

function clauseOf(piece: string): Clause {
  const [marker, written, circled] = LEADING_MARKER.exec(piece) ?? [];
  if (marker === undefined) return { text: piece };
  return { text: piece.slice(marker.length).trim(), number: numberOf(written ?? circled ?? "") };
}

function numberOf(marker: string): number {
  if (/\d/.test(marker)) return Number(marker);
  return NUMERALS.includes(marker) ? NUMERALS.indexOf(marker) + 1 : marker.charCodeAt(0) - FIRST_CIRCLED + 1;
}

function stepsOf(phrase: string): string[] {
  return DICTATION.test(phrase) ? [phrase] : phrase.split(NEXT_STEP);
}
