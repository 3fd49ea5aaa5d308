import { cutCharacters } from "@plenvaro/contracts/text";

const SAYS_NONE = /没有|暂无|尚无|不提供|不支持|\bno\b|\bnone\b/i;
const SAYS_HAS = /(?<![没所只还])有|(?<!不)(?:提供|支持)|\bha(?:s|ve)\b/i;
const HEADING_CHARS = 20;

/** True when one says that there is none of something, and the other that there is. */
export function isStaleContradictoryHeading(heading: string, body: string): boolean {
  const [title, text] = [onOneLine(heading), onOneLine(body)];
  if (title === "") return text !== "";
  return new Set([stanceOf(title), stanceOf(text)]).isSupersetOf(new Set(["none", "has"]));
}

export function headingFor(body: string): string {
  return cutCharacters(onOneLine(body), HEADING_CHARS);
}

function stanceOf(text: string): "none" | "has" | undefined {
  if (SAYS_NONE.test(text)) return "none";
  return SAYS_HAS.test(text) ? "has" : undefined;
}

/** A model sometimes writes a line break as a backslash and an "n". */
function onOneLine(text: string): string {
  return text.replace(/(?:\\[nr]|\s)+/g, " ").trim();
}
