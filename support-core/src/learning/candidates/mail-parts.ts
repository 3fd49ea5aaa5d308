/*
 * Splits a mail into the name it greets, its body and the signature. The greeting comes off the
 * front first, then the tail of what remains is searched for a closing phrase or, failing that, a
 * bare name.
 */
import { anyOf } from "@plenvaro/contracts/text";

const GREETING = anyOf(
  /^\s*(?:hi|hello|hey|dear|good (?:morning|afternoon|evening)|hallo|guten (?:tag|morgen)|liebe[rs]?|sehr geehrte[rs]?)(?![a-zà-ÿ])/,
  /^\s*(?:bonjour|bonsoir|cher|chère|hola|buen[oa]s (?:días|tardes)|estimad[oa]|querid[oa])(?![a-zà-ÿ])/,
  /^\s*(?:ciao|buongiorno|gentile|car[oa]|olá|prezad[oa]|bom dia|boa tarde)(?![a-zà-ÿ])/,
);
/** Nobody, or up to four capitalised words, and the mark after them. */
const GREETED = /^( (?:there|all|team|everyone|again)|(?: \p{Lu}[\p{L}'’.-]*){0,4}) ?[,!:.]?\s*/u;
/**
 * The group holds the name before the comma: "王先生，您好！" greets "王先生", a bare "您好" nobody.
 */
const CHINESE_GREETING = /^\s*(?:([^\s，,。!！]{1,20})[，, ]\s*)?(?:您好|你好)[，,!！。]?\s*/;
/**
 * A closing phrase has to fill its line, so "thanks for the help" ends nothing.
 */
const SIGN_OFF = anyOf(
  /\n[ \t]{0,4}(?:(?:best|kind|warm|many|all the) (?:regards|wishes|thanks|best)|best|regards|sincerely|yours \w{1,12}|cheers|thanks(?: again| in advance| a lot| so much)?|thank you(?: so much| very much| in advance)?)[,.!]{0,3}[ \t]{0,4}(?:\n|$)/,
  /\n[ \t]{0,4}(?:mit freundlichen grüßen|(?:viele|liebe|beste|herzliche|schöne) grüße|[lvm]f?g|(?:bien )?cordialement|bien à vous|(?:un )?(?:cordial )?saludos?|atentamente|un abrazo)[,.!]?[ \t]{0,4}(?:\n|$)/,
  /\n[ \t]{0,4}(?:(?:cordiali |distinti )?saluti|atenciosamente|att\.?|abraços?|um abraço|此致|祝好|谢谢|よろしくお願い(?:いた)?します)[,.!，。]?[ \t]{0,4}(?:\n|$)/,
);
/**
 * A closing line further from the end than this stays part of the body.
 */
const LONGEST_SIGNATURE = 300;
/** Many sign with nothing but their name, below a whole sentence or an empty line. A list ends otherwise. */
const NAME_LINE = String.raw`((?:\p{Lu}[\p{L}'’-]+[ ,]{0,2}){1,3})`;
const BARE_NAME = new RegExp(
  String.raw`(?:(?<=[.?!)。？！][ \t]*)\n|\n[ \t]*\n)\s*(?:[-–—]{1,2} ?)?(?:[LVM]G,? )?${NAME_LINE}(?:\n\s*${NAME_LINE})?\s*$`,
  "u",
);

/** A mail without its greeting and signature, and whom they name. */
export function partsOf(mail: string): { greeted: string; text: string; signature: string } {
  const { greeted, text } = withoutGreeting(mail.trimEnd());
  const end = text.slice(-LONGEST_SIGNATURE);
  const signed = SIGN_OFF.exec(end) ?? BARE_NAME.exec(end);
  if (!signed) return { greeted, text, signature: "" };
  // Only BARE_NAME captures a name, and of two name lines just the first. After a closing phrase,
  // everything below it is the signature.
  const signature = signed[1] ?? end.slice(signed.index + signed[0].length);
  // The match counts from the start of the tail: with 1000 characters and a match at 250 in the
  // last 300, the body ends at 950.
  return { greeted, text: text.slice(0, text.length - end.length + signed.index), signature };
}

function withoutGreeting(mail: string): { greeted: string; text: string } {
  const chinese = CHINESE_GREETING.exec(mail);
  if (chinese) return { greeted: chinese[1] ?? "", text: mail.slice(chinese[0].length) };
  const rest = mail.replace(GREETING, "");
  // Capitalised words count as a name only after a greeting was removed. "hi Ann, where is it?"
  // leaves " Ann, where is it?", which gives " Ann" and "where is it?".
  const greeted = rest === mail ? undefined : GREETED.exec(rest);
  return { greeted: greeted?.[1] ?? "", text: rest.slice(greeted?.[0].length ?? 0) };
}
