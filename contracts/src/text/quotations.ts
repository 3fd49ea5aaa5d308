import { anyOf } from "./any-of.ts";

// People paste mails and quote others in their own messages. Such words order nothing and teach nothing.

/** Stands where a quotation was. */
const QUOTED = "▢";
const CLOSING_MARK = new Map([
  ["<external_data>", "</external_data>"],
  ["“", "”"],
  ["‘", "’"],
  ["「", "」"],
  ["『", "』"],
  ["《", "》"],
  ["【", "】"],
  ["«", "»"],
]);
// An apostrophe inside or after a word opens nothing.
const OPENING_MARK = /```|<external_data>|~~(?=[^\s~])|[`"“‘「『《【«]|(?<!\w)'/g;
const QUOTED_LINE = /^[>＞|]/;
/** Not that of a time or an address, nor one whose quotation has its own marks. */
const COLON = /(?:：|:(?!\d\d|\/\/))(?! ?▢)/;
const LEAD_REACH = 30;

/** Before a colon, these announce a pasted text, whose end nobody can see. */
const PASTE_LEAD = anyOf(
  /说|写|来信|邮件|信|原文|如下|内容|消息|留言|转发|发件人|主题|这[封段条个]|下面/,
  /\b(?:wrote|writes|says|said|from|subject|fwd?|e-?mail|mail|message|below|following|this|text|got)\b/,
);
const LETTER_OPENING = anyOf(
  /^(?:hi|hello|hey|dear)\b[^\n]{0,40}[,!]?$|^(?:你好|您好|尊敬的|亲爱的)/,
  /^(?:-{3}|_{3}|={3}|begin forwarded)/,
  /^(?:以下|下面)是|^from\b|(?:如下|\bbelow|\bas follows)[。.]?$/,
);

/**
 * The text, just as long, with what stands in quotation marks blacked out: from the first opening mark to the last
 * closing one of its kind, since a pasted text may hold marks of its own. One that is never closed runs to the end.
 */
export function maskQuotations(text: string): string {
  const opening = new RegExp(OPENING_MARK);
  let masked = "";
  for (let mark = opening.exec(text); mark; mark = opening.exec(text)) {
    const closing = CLOSING_MARK.get(mark[0]) ?? mark[0];
    const last = text.lastIndexOf(closing);
    opening.lastIndex = last < opening.lastIndex ? text.length : last + closing.length;
    masked += text.slice(masked.length, mark.index) + QUOTED.repeat(opening.lastIndex - mark.index);
  }
  return masked + text.slice(masked.length);
}

/** The same with one character for each quotation. */
export function withoutQuotations(text: string): string {
  return maskQuotations(text).replaceAll(/▢+/g, QUOTED);
}

/** Where each line stands that is the writer's own: not a quoted one, and none from where a pasted letter begins. */
export function ownLinesOf(masked: string): { line: string; index: number }[] {
  const lines = Array.from(masked.matchAll(/\S.*/g), ({ 0: line, index }) => ({ line: line.trimEnd(), index }));
  const letter = lines.length > 1 ? lines.findIndex(({ line }) => LETTER_OPENING.test(line)) : -1;
  return lines.slice(0, letter < 0 ? undefined : letter).filter(({ line }) => !QUOTED_LINE.test(line));
}

/** The first colon that introduces words without quotation marks, and whether those are a pasted text. */
export function colonIn(line: string): { index: number; opensPaste: boolean } | undefined {
  const index = line.search(COLON);
  if (index < 0) return undefined;
  return { index, opensPaste: PASTE_LEAD.test(line.slice(Math.max(0, index - LEAD_REACH), index)) };
}
