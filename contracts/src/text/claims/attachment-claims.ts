import { anyOf } from "../any-of.ts";
import { normalizedTextOf, textOf } from "../lenient.ts";
import { splitSentences } from "../sentences.ts";

const CLAIMS_ATTACHMENT = anyOf(
  /\b(?:i|we)(?:['’]ve|\shave|['’]m|['’]re|\sam|\sare)?\s(?:also\s|just\s)?(?:attach(?:ed|ing)?|enclos(?:ed?|ing))\b/,
  /\b(?:find|see|check|review|refer\sto|in)\s(?:the\s|our\s|my\s)?(?:attached|attachments?|enclosed)\b/,
  /\b(?:find|see)\s(?:\w{1,16}\s){1,4}(?:attached|enclosed)\b(?!\sto\s(?!this))/,
  /^(?:attached|enclosed)\b|\b(?:is|are)\s(?:attached|enclosed)(?:\s(?:here|below|for|as|to\sthis)\b|\s?[.,!)]|$)|\((?:attached|enclosed)\)/,
  /(?:见|查收|查看|参考|查阅)附件|附件(?:是|为|[中里内])|随[信函邮]件?附|附上|已附|在附件/,
);
/** The other side's attachment, one that is asked for or still to come, or one that is missing. */
const ANOTHER_ATTACHMENT = anyOf(
  /\byour?\s(?:attach|sent)|\b(?:no|not|cannot|unable)\b.{0,24}\battach|n['’]t\b.{0,24}\battach/,
  /[您你](?:的|发的|发来的)附件|(?:请|麻烦|烦请)[您你]?[^,。]{0,8}附上|(?:没有?|未|无法|不)[^,。]{0,4}附件|(?:稍后|下次|届时)[^,。]{0,6}附/,
);
const PARAGRAPH_BREAK = /\n\r?\n[\r\n]*/;

/** For a draft without attachments: the text without the sentences that say something is attached. */
export function stripAttachmentClaims(text: string): { text: string; removed: string[] } {
  const removed: string[] = [];
  const stripLine = (line: string): string => {
    let kept = "";
    for (const sentence of splitSentences(line)) {
      if (claimsAttachment(sentence)) removed.push(sentence.trim());
      else kept += sentence;
    }
    return kept.trimEnd();
  };
  const paragraphs = textOf(text)
    .split(PARAGRAPH_BREAK)
    .map((paragraph) => paragraph.split("\n").map(stripLine).filter(Boolean).join("\n"));
  if (removed.length === 0) return { text: textOf(text), removed };
  return { text: paragraphs.filter(Boolean).join("\n\n").trim(), removed };
}

function claimsAttachment(sentence: string): boolean {
  const words = normalizedTextOf(sentence).trim();
  return CLAIMS_ATTACHMENT.test(words) && !ANOTHER_ATTACHMENT.test(words);
}
