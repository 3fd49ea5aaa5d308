const CJK = String.raw`\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}`;
/** A run of characters that are written without blanks between words, or else a word. */
const TERM = new RegExp(String.raw`([${CJK}]+)|[[\p{L}\p{N}]--[${CJK}]]+`, "gv");

/** Chinese as overlapping pairs of characters, other words whole and in lower case: no dictionary is needed. */
export function ngramTokens(text: string): string[] {
  return [...text.normalize("NFKC").matchAll(TERM)].flatMap(([term, cjk]) =>
    cjk === undefined ? [term.toLowerCase()] : bigrams(cjk),
  );
}

/** The form in which the full-text indexes hold a text. */
export function ngramText(text: string): string {
  return ngramTokens(text).join(" ");
}

export function ngramSet(text: string): Set<string> {
  return new Set(ngramTokens(text));
}

/** From 0 to 1. Two texts without tokens are the same. */
export function jaccard(a: string, b: string): number {
  const [left, right] = [ngramSet(a), ngramSet(b)];
  const all = left.union(right).size;
  return all === 0 ? 1 : left.intersection(right).size / all;
}

/** The share of a text's tokens that a set holds. */
export function coveredShare(text: string, tokens: ReadonlySet<string>): number {
  const own = ngramSet(text);
  return own.size === 0 ? 0 : own.intersection(tokens).size / own.size;
}

function bigrams(run: string): string[] {
  const characters = Array.from(run);
  if (characters.length === 1) return characters;
  return characters.slice(1).map((character, index) => `${characters[index]}${character}`);
}
