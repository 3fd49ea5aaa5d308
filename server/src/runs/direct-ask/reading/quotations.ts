import { LETTER_OPENING, PASTE_LEAD } from "../words/restraints.ts";

// People paste mails and dictate texts into their own messages. Such words are not theirs to the agent.

/** Stands where a quotation was. */
const QUOTED = "▢";
const CLOSING_MARK = new Map([
  ["```", "```"],
  ["<external_data>", "</external_data>"],
  ["`", "`"],
  ['"', '"'],
  ["'", "'"],
  ["“", "”"],
  ["‘", "’"],
  ["「", "」"],
  ["『", "』"],
  ["《", "》"],
  ["【", "】"],
  ["«", "»"],
]);
// An apostrophe inside or after a word opens nothing.
const OPENING_MARK = /```|<external_data>|[`"“‘「『《【«]|(?<!\w)'/g;
const QUOTED_LINE = /^[>＞|]/;
/** Not that of a time or an address, nor one whose quotation has its own marks. */
const COLON = /(?:：|:(?!\d\d|\/\/))(?! ?▢)/;
const SENTENCE_END = /[。！？]|[.!?](?=\s|$)/;
const LEAD_REACH = 30;

/**
 * The text without what stands in quotation marks, from the first opening mark to the last closing one of its kind: a
 * pasted text may hold marks of its own. One that is never closed runs to the end.
 */
export function withoutQuotations(text: string): string {
  const opening = new RegExp(OPENING_MARK);
  let kept = "";
  let from = 0;
  for (let mark = opening.exec(text); mark; mark = opening.exec(text)) {
    kept += text.slice(from, mark.index) + QUOTED;
    const closing = CLOSING_MARK.get(mark[0]) ?? mark[0];
    const end = text.lastIndexOf(closing);
    if (end < opening.lastIndex) return kept;
    from = opening.lastIndex = end + closing.length;
  }
  return kept + text.slice(from);
}

/** What is left when pasted and dictated text is taken out too. Where that has no visible end, the rest is lost. */
export function ownWordsOf(text: string): string {
  const lines = withoutQuotations(text).split(/[\n\r\u2028\u2029]/);
  const own: string[] = [];
  for (const line of lines.map((untrimmed) => untrimmed.trim())) {
    if (lines.length > 1 && LETTER_OPENING.test(line)) break;
    if (QUOTED_LINE.test(line)) continue;
    const colon = line.search(COLON);
    own.push(colon < 0 ? line : line.slice(0, colon));
    if (colon < 0) continue;
    const rest = line.slice(colon + 1);
    const isPasted = PASTE_LEAD.test(line.slice(Math.max(0, colon - LEAD_REACH), colon));
    if (isPasted || !SENTENCE_END.test(rest) || COLON.test(rest)) break;
    own.push(rest.slice(rest.search(SENTENCE_END) + 1));
  }
  return own.join("\n");
}
