/*
 * Turns text into sets of tokens for matching. `runsOf` cuts text into runs of Han characters or
 * of other letters and digits. From there `dynamicTokens` keeps whole words for positions and
 * brands, while `overlapTokens` drops stop words and shortens endings. Tokens of the two kinds are
 * therefore not interchangeable.
 */
import { hasCjk } from "@plenvaro/contracts/text";
import type { ActivePosition, BrandFacts } from "./routing-input.ts";

const STOP_WORDS: ReadonlySet<string> = new Set(
  "an and are as at be by do for from how in is it of on or that the this to what when with you your".split(" "),
);
/**
 * Mixed text is cut where the script changes: "AI写作2024" gives "ai", "写作" and "2024" once
 * lowercased.
 */
const WORD_RUNS = /\p{Script=Han}+|(?:(?!\p{Script=Han})[\p{L}\p{N}])+/gu;

export function positionDynamicTokens({ position_id, roles, name }: ActivePosition): Set<string> {
  const pieces = [position_id, ...roles].flatMap((id) => id.toLowerCase().split(/[._-]+/));
  return new Set([...pieces.filter((piece) => piece.length >= 2), ...dynamicTokens(name)]);
}

export function brandTokens(brand: BrandFacts): Set<string> {
  const { category, subcategory, vertical, storefront_platform, positioning } = brand;
  const { markets = [], sales_channels = [], keywords = [] } = brand;
  const texts = [category, subcategory, vertical, storefront_platform, positioning, markets, sales_channels, keywords];
  return new Set(texts.flat().flatMap((text = "") => dynamicTokens(text)));
}

/** For scoring by shared words. Chinese has no spaces, so there every two neighbouring characters are a word. */
export function overlapTokens(text: string): Set<string> {
  const words = runsOf(text).flatMap((run) => {
    // This comes before the length test so that a single Han character still counts as a word.
    if (hasCjk(run)) return pairsOf(run);
    return run.length < 2 || STOP_WORDS.has(run) ? [] : normalizeLatinToken(run);
  });
  return new Set(words);
}

/**
 * Gives a key for comparing, not always a real word: "posts", "posted" and "posting" all become
 * "post". "ies" must be tried before "s", or "stories" would end as "storie" and miss "story".
 */
export function normalizeLatinToken(token: string): string {
  if (token.length >= 6 && token.endsWith("ies")) return `${token.slice(0, -3)}y`;
  if (token.length >= 6 && token.endsWith("ing")) return token.slice(0, -3);
  if (token.length >= 5 && token.endsWith("ed")) return token.slice(0, -2);
  if (token.length >= 4 && token.endsWith("s") && !token.endsWith("ss")) return token.slice(0, -1);
  return token;
}

/** Whole words, to be compared with an article's tags. */
function dynamicTokens(text: string): string[] {
  return runsOf(text)
    .filter((run) => run.length >= 2)
    .flatMap((run) => (hasCjk(run) ? [run, ...pairsOf(run)] : run));
}

function runsOf(text: string): string[] {
  return text.normalize("NFKC").toLowerCase().match(WORD_RUNS) ?? [];
}

function pairsOf(run: string): string[] {
  // `Array.from` splits by code point, so a rare character made of two UTF-16 units stays whole.
  const characters = Array.from(run);
  return characters.length < 2 ? characters : characters.slice(1).map((second, index) => characters[index] + second);
}
