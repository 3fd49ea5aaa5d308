import { normalizedTextOf } from "@plenvaro/contracts/text";
import { foldText } from "./folded-text.ts";

const LATIN = /^[\d\p{Script=Latin}]/u;

/** Whether a text holds one of the terms, whatever the case. A Latin term begins a word: "refund" is in "refunded". */
export function includesAny(text: string, terms: readonly string[]): boolean {
  return termsIn(text, terms).length > 0;
}

/** Accents that a customer left out don't matter where the terms are listed without them too. */
export function termsIn(text: string, terms: readonly string[]): string[] {
  const forms = [...new Set([normalizedTextOf(text).toLowerCase(), foldText(text)])];
  return terms.filter((term) => forms.some((form) => holdsTerm(form, term.toLowerCase())));
}

function holdsTerm(text: string, term: string): boolean {
  if (term === "") return false;
  const isLatin = LATIN.test(term);
  for (let at = text.indexOf(term); at >= 0; at = text.indexOf(term, at + 1)) {
    if (!isLatin || at === 0 || !LATIN.test(text.charAt(at - 1))) return true;
  }
  return false;
}
