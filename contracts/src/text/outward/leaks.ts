import type { OutwardHit } from "../../outward-check.ts";
import { hasCjk } from "../cjk.ts";
import { listOf, normalizedTextOf, recordOf, textOf, textsOf } from "../lenient.ts";
import { INTERNAL_KIND_NAMES, LEAK_PHRASES } from "./leak-words.ts";

export type InternalKind = keyof typeof INTERNAL_KIND_NAMES;

export const INTERNAL_KINDS = Object.keys(INTERNAL_KIND_NAMES) as readonly InternalKind[];

/** Something that the brand's people know about the recipient, and the recipient must not read. */
export interface InternalItem {
  /** One of `INTERNAL_KINDS`. */
  kind: string;
  text: string;
}

/** Words whose appearance in a draft gives an internal item away. */
interface Giveaway {
  words: string;
  /** A short item counts only as a whole word: the tag "pro" is not in "product". */
  wholeWord?: RegExp;
  name: string;
}

// About four words in either script: fewer are shared by chance.
const CJK_WINDOW = 8;
const WINDOW = 24;
const WINDOW_STEP = 2;
const NAMES = new Map<unknown, string>(Object.entries(INTERNAL_KIND_NAMES));

/** The first stretch of `value` that stands word for word in a text, which is normalised and in lower case. */
export function windowSpan(textNorm: string, value: string): string | undefined {
  const text = textOf(textNorm);
  return windowsOf(fold(value)).find((window) => text.includes(window));
}

/** Takes the sentences of `text` in turn, and gives at most one hit for each. */
export function leakFinder(text: string, internal: unknown, publicTexts: unknown): (sentence: string) => OutwardHit[] {
  const whole = fold(text);
  const open = textsOf(publicTexts).map(fold);
  const giveaways = listOf(internal)
    .flatMap(giveawaysOf)
    .filter((giveaway) => standsIn(whole, giveaway) && !open.some((one) => standsIn(one, giveaway)));
  return (sentence) => {
    const folded = fold(sentence);
    const quoted = giveaways.find((giveaway) => standsIn(folded, giveaway));
    if (quoted) {
      return [{ kind: "leak", quote: quoted.words, sentence, message: `写出了${quoted.name}「${quoted.words}」` }];
    }
    for (const { kind, message, pattern } of LEAK_PHRASES) {
      const quote = folded.match(new RegExp(pattern, "gi"))?.find((words) => !open.some((one) => one.includes(words)));
      if (quote) return [{ kind, quote, sentence, message }];
    }
    return [];
  };
}

function giveawaysOf(item: unknown): Giveaway[] {
  const { kind, text } = typeof item === "string" ? { kind: "tag", text: item } : recordOf(item);
  const name = NAMES.get(kind) ?? "内部信息";
  const value = fold(text);
  const windows = windowsOf(value);
  if (windows.length > 0) return windows.map((words) => ({ words, name }));
  if (hasCjk(value)) return value.length >= 2 ? [{ words: value, name }] : [];
  // A bare number or a letter or two stands in every other draft.
  if (value.length < 3 || !/[^\d.]/.test(value)) return [];
  return [{ words: value, wholeWord: new RegExp(`(?<![a-z0-9])${RegExp.escape(value)}(?![a-z0-9])`), name }];
}

function standsIn(text: string, { words, wholeWord }: Giveaway): boolean {
  return wholeWord ? wholeWord.test(text) : text.includes(words);
}

function windowsOf(value: string): string[] {
  const characters = Array.from(value);
  const width = hasCjk(value) ? CJK_WINDOW : WINDOW;
  const windows: string[] = [];
  for (let start = 0; start + width <= characters.length; start += WINDOW_STEP) {
    const narrow = characters.slice(start, start + width).join("");
    // The Latin stretches of a Chinese note need the wide window too, or a product's name in it would be a leak.
    const window = hasCjk(narrow) ? narrow : characters.slice(start, start + WINDOW).join("");
    if (window.trim().length >= (hasCjk(window) ? CJK_WINDOW : WINDOW) - 2) windows.push(window);
  }
  return windows;
}

function fold(text: unknown): string {
  return normalizedTextOf(text).toLowerCase().replace(/\s+/g, " ").trim();
}
