import { cutCharacters } from "../text/cut-text.ts";
import { textOf } from "../text/lenient.ts";

export const SHORT_TITLE_MAX = 24;

const LABEL = /^(?:\*\*)?(?:标题|title|短标题)(?:\*\*)?\s*[:：]\s*/i;
// The look-behinds let a run be tried once, from its start, and not again from each of its characters.
const MARKDOWN_MARKS = /^[#*\s]+|(?<![*\s])[*\s]+$/g;
const END_PUNCTUATION = /(?<![。．.！!？?；;，,、])[。．.！!？?；;，,、]+$/;
const QUOTES = /^["'“”‘’「」『』《》]+|(?<!["'“”‘’「」『』《》])["'“”‘’「」『』《》]+$/g;

/** The title in a model's answer, without the label, Markdown, quotes and full stop that models put around one. */
export function cleanShortTitle(raw: string | undefined): string {
  const [firstLine = ""] = textOf(raw).trim().split("\n", 1);
  const title = [LABEL, MARKDOWN_MARKS, END_PUNCTUATION, QUOTES, END_PUNCTUATION].reduce(
    (text, wrapping) => text.replace(wrapping, "").trim(),
    firstLine.trim(),
  );
  return cutCharacters(title, SHORT_TITLE_MAX).trimEnd();
}
