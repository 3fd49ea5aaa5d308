import { cutCharacters, hasCjk } from "@plenvaro/contracts/text";
import { TOOL_WORDS_ZH, toolWordZh } from "../catalogue/tool-words.ts";

const HEADLINE_MAX = 60;
const FULL_WIDTH_MARK = /[\u3000-\u303f\uff00-\uffef]/;
const FIRST_SENTENCE = /^.*?(?:[。！？!?]|\.(?=\s|$))/;

/** The text with each tool name replaced by its word. `known` adds the names of tools that have none. */
export function humanizeToolNames(text: string, known: readonly string[] = []): string {
  const names = [...new Set([...Object.keys(TOOL_WORDS_ZH), ...known])]
    .filter((name) => /[_.]/.test(name))
    .sort((a, b) => b.length - a.length)
    .map((name) => RegExp.escape(name));
  const mention = new RegExp(
    `( ?)\`?(?<![\\w.])(?:[a-z][a-z0-9]*\\.)?(${names.join("|")})(?:\\(\\))?(?!\\w)\`?( ?)`,
    "g",
  );
  return text.replace(mention, (whole, before: string, name: string, after: string, index: number) => {
    const lead = isCjk(text.charAt(index - 1)) ? "" : before;
    const trail = isCjk(text.charAt(index + whole.length)) ? "" : after;
    return `${lead}「${toolWordZh(name)}」${trail}`;
  });
}

/** The spans are bounded, so that a text of opening marks alone takes no longer than another. */
export function stripMarkdown(text: string): string {
  return text
    .replace(/!\[([^[\]]*)\]\([^)]{0,2000}\)/g, "$1")
    .replace(/\[([^[\]]*)\]\([^)]{0,2000}\)/g, "$1")
    .replace(/`([^`]+)`/g, "$1")
    .replace(/(\*\*|__)(.{1,2000}?)\1/g, "$2")
    .replace(/(?<![*\w])\*([^*\n]+)\*(?!\*)/g, "$1")
    .split("\n")
    .map((line) =>
      line
        .replace(/^ {0,3}#{1,6}\s+/, "")
        .replace(/^\s*>\s?/, "")
        .replace(/^\s*(?:[-*+]|\d+[.)])\s+/, "")
        .trim(),
    )
    .join("\n");
}

/** The first sentence of a reply in plain words, short enough for a list. */
export function replyHeadline(reply: string | undefined, known: readonly string[] = []): string | undefined {
  const line = stripMarkdown(humanizeToolNames(reply ?? "", known))
    .split("\n")
    .find((text) => text !== "");
  if (line === undefined) return undefined;
  const headline = (FIRST_SENTENCE.exec(line)?.[0] ?? line).trim().replace(/[：:]$/, "");
  const fits = cutCharacters(headline, HEADLINE_MAX) === headline;
  return fits ? headline : `${cutCharacters(headline, HEADLINE_MAX - 1)}…`;
}

function isCjk(character: string): boolean {
  return hasCjk(character) || FULL_WIDTH_MARK.test(character);
}
