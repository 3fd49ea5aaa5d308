import { normalizedTextOf } from "@plenvaro/contracts/text";

const UNSEEN = /\p{Default_Ignorable_Code_Point}/gu;
const EMPHASIS = /[*_~]+/g;
const ACCENTS = /[\u0300-\u036f]+/g;
const APOSTROPHES = /[‘’‛ʼ´`]/g;
const BLANK_LINES = /(?<![^\S\n])[^\S\n]*\n\s*\n\s*/g;
const BLANKS = /[^\S\n]+|\s?\n(?!\n)\s?/g;

/**
 * The form that the word tables read: lower case, without accents, with straight apostrophes and single blanks. People
 * leave accents out, and mail clients wrap sentences, so only an empty line remains as a break ("\n").
 */
export function foldText(text: string): string {
  const letters = normalizedTextOf(text.replace(UNSEEN, ""))
    .normalize("NFD")
    .replace(ACCENTS, "")
    .normalize("NFC")
    .toLowerCase()
    .replaceAll("ß", "ss")
    .replaceAll("œ", "oe")
    .replace(APOSTROPHES, "'")
    .replace(EMPHASIS, "");
  return letters
    .split(BLANK_LINES)
    .map((paragraph) => paragraph.replace(BLANKS, " ").trim())
    .join("\n");
}
