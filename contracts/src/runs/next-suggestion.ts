import { cutCharacters } from "../text/cut-text.ts";
import { singleSpaced, textOf } from "../text/lenient.ts";

/** A tag ends at the next opening one at the latest, so that one left open swallows nothing. */
export const NEXT_TAG = /<next>((?:(?!<next>)[\s\S])*?)<\/next>/gi;

const SUGGESTION_MAX = 60;
const NOTHING_TO_SUGGEST = /^(?:无|没有|暂无|none|null|n\/a)[。.]?$/i;

/** A suggestion is sent as the person's own message with one click: a long one is rejected, since half of it may mislead. */
export function cleanNextSuggestion(raw: string): string | undefined {
  const line = singleSpaced(raw);
  const suggestion = /^[「“"]([^「」“”"]*)[」”"]$/.exec(line)?.[1]?.trim() ?? line;
  if (cutCharacters(suggestion, SUGGESTION_MAX) !== suggestion) return undefined;
  return /[\p{L}\p{N}]/u.test(suggestion) && !NOTHING_TO_SUGGEST.test(suggestion) ? suggestion : undefined;
}

/** An answer without its next-step tags, and what the last of them suggests. */
export function splitNextSuggestion(answer: string): { text: string; next?: string } {
  const whole = textOf(answer);
  let last: string | undefined;
  const body = whole.replace(NEXT_TAG, (_tag, suggestion: string) => {
    last = suggestion;
    return "";
  });
  if (last === undefined) return { text: whole };
  const text = body.replace(/\n\n\n+/g, "\n\n").trimEnd();
  const next = cleanNextSuggestion(last);
  return next === undefined ? { text } : { text, next };
}
