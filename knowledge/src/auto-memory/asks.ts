import { colonIn, maskQuotations, ownLinesOf, splitSentences } from "@plenvaro/contracts/text";
import { AUTO_MEMORY_MIN_CHARS, characterCount, cleanText } from "./wording.ts";

// An ask opens a sentence or a clause: "别记住", "他没记住" and "I don't remember" ask for nothing.
const ASK =
  /(?:^|[，,])\s?(?:请|麻烦|另外|还有|以后|今后|你|帮我|给我|一定|务必|要){0,4}(?:记住(?!了)|记一下|记下来|牢记)(?:一下)?(.*)$/s;
const ASK_EN =
  /^(?:(?:also|and|please|always),? ){0,3}(?:remember|keep in mind)\b(?! (?:when|how)\b)(?: that\b| to\b)?(.*)$/is;
const FILLER =
  /^(?:[这那][一两几]?[个点条些件次]?(?:事情?|规矩|要求)?|我说的话?|刚才说的|就行|就好|[哦啊吧呀哈了])+$|^(?:this|that|it)(?: one| please)?$/i;
const QUESTION_END = /[吗么？?]\s*$/;

const CUE =
  /以后|今后|往后|下次|每次|一律|统一用|都要|都用|不要再|别再|不许|我(?:更|不)?喜欢|我习惯|默认用|\b(?:from now on|going forward|in (?:the )?future|next time|always|never|i prefer|stop using)\b/i;
const CORRECTION = /不对|错了|不是|不要|别再|不许|改成|改用|应该是|\b(?:wrong|instead|never|stop|don['’]t|do not)\b/i;
const MENTIONS_ASK = /记住|remember/i;
const COMPLAINT = /[？?]$|为什么|怎么回事|怎么老是|怎么总是|什么原因|研究清楚了吗|[吗么]\s*[。！!]?$/;

/** What follows is somebody else's words, or words for somebody else. */
const REPORTED = /说|写[着道]|告诉|通知|让我|\b(?:said|says?|saying|wrote|writes|told|tell)\b/i;

/** A sentence of the person, and the same with its quotations blacked out. */
interface OwnSentence {
  text: string;
  masked: string;
}

/** One message, or several: a text that is pasted into one ends with it. */
export type Brief = string | readonly string[];

export interface RememberAsk {
  /** True also when no text was worth keeping, as after "记住这个". */
  asked: boolean;
  texts: string[];
}

export interface CueSentence {
  text: string;
  reason: "correction" | "preference";
}

/** What the person asks in so many words to be remembered. */
export function rememberAsk(brief: Brief): RememberAsk {
  const asks = ownSentences(brief)
    .filter(({ masked }) => !QUESTION_END.test(masked))
    .flatMap(({ text, masked }) => {
      const wanted = (ASK.exec(masked) ?? ASK_EN.exec(masked))?.[1];
      return wanted === undefined ? [] : cleanText(text.slice(text.length - wanted.length));
    });
  const texts = asks.filter((text) => characterCount(text) >= AUTO_MEMORY_MIN_CHARS && !FILLER.test(text));
  return { asked: asks.length > 0, texts };
}

/** The sentences that read as a standing preference or correction. A complaint or a question is no instruction. */
export function cueSentences(brief: Brief): CueSentence[] {
  return ownSentences(brief)
    .filter(({ masked }) => CUE.test(masked) && !MENTIONS_ASK.test(masked) && !COMPLAINT.test(masked))
    .map(({ text, masked }) => ({
      text: cleanText(text),
      reason: CORRECTION.test(masked) ? "correction" : "preference",
    }));
}

/** The brief without what it quotes, pastes or reports. */
export function ownWordsOf(brief: Brief): string {
  return ownSentences(brief)
    .map(({ masked }) => masked)
    .join("\n");
}

/** Whether an ask was passed over because it stands in such text. */
export function hasQuotedAsk(brief: string): boolean {
  return splitSentences(brief).some((sentence) => rememberAsk(sentence).asked) && !rememberAsk(brief).asked;
}

function ownSentences(brief: Brief): OwnSentence[] {
  return [brief].flat().flatMap(ownSentencesOfMessage);
}

/** They end where a pasted text begins. Inside what is taught, a colon begins none: "记住，邮件里写：…". */
function ownSentencesOfMessage(message: string): OwnSentence[] {
  const own: OwnSentence[] = [];
  for (const { line, index } of ownLinesOf(maskQuotations(message))) {
    let start = index;
    for (const sentence of splitSentences(line)) {
      const masked = sentence.trimEnd();
      const lessonAt = lessonStartIn(masked);
      const lead = masked.slice(0, lessonAt);
      if (colonIn(lead)?.opensPaste) return own;
      if (lessonAt === undefined || !REPORTED.test(lead)) {
        own.push({ text: message.slice(start, start + masked.length), masked });
      }
      if (/[：:]$/.test(masked) && colonIn(masked)?.opensPaste) return own;
      start += sentence.length;
    }
  }
  return own;
}

function lessonStartIn(sentence: string): number | undefined {
  return (ASK.exec(sentence) ?? ASK_EN.exec(sentence) ?? CUE.exec(sentence))?.index;
}
