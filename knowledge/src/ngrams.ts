const CJK = String.raw`\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}`;
/** A run of characters that are written without blanks between words, or else a word. */
const TERM = new RegExp(String.raw`([${CJK}]+)|[[\p{L}\p{N}]--[${CJK}]]+`, "gv");

/** Chinese as overlapping pairs of characters, other words whole and in lower case: no dictionary is needed. */
export function ngramTokens(text: string): string[] {
  return termsOf(text).flatMap(({ parts }) => parts);
}

/** The form in which the full-text indexes hold a text. */
export function ngramText(text: string): string {
  return ngramTokens(text).join(" ");
}

/** The words and the runs of Chinese in a text, each with the tokens that the indexes hold for it. */
export function termsOf(text: string): { term: string; parts: string[] }[] {
  return [...text.normalize("NFKC").matchAll(TERM)].map(([term, cjk]) =>
    cjk === undefined ? { term: term.toLowerCase(), parts: [term.toLowerCase()] } : { term, parts: bigrams(cjk) },
  );
}

export function ngramSet(text: string): Set<string> {
  return new Set(ngramTokens(text));
}

/** From 0 to 1. Two texts without tokens are the same. */
export function jaccard(a: string, b: string): number {
  return jaccardOfSets(ngramSet(a), ngramSet(b));
}

export function jaccardOfSets(left: ReadonlySet<string>, right: ReadonlySet<string>): number {
  const shared = left.intersection(right).size;
  const all = left.size + right.size - shared;
  return all === 0 ? 1 : shared / all;
}

/** The share of a text's tokens that a set holds. */
export function coveredShare(text: string, tokens: ReadonlySet<string>): number {
  const own = ngramSet(text);
  return own.size === 0 ? 0 : own.intersection(tokens).size / own.size;
}

/** A run of one character stays as it is. */
export function bigrams(run: string): string[] {
  const characters = Array.from(run);
  if (characters.length === 1) return characters;
  return characters.slice(1).map((character, index) => `${characters[index]}${character}`);
}
