import { outwardSentences } from "@plenvaro/contracts/text";
import { AUTO_MEMORY_MIN_CHARS, characterCount, cleanText } from "./wording.ts";

// An ask opens a sentence or a clause: "别记住", "他没记住" and "I don't remember" ask for nothing.
const ASK =
  /(?:^|[，,])\s?(?:请|麻烦|另外|还有|以后|今后|你|帮我|给我|一定|务必|要){0,4}(?:记住(?!了)|记一下|记下来|牢记)(?:一下)?(.*)$/s;
const ASK_EN = /^(?:(?:also|and|please|always),? ){0,3}(?:remember|keep in mind)\b(?: that\b| to\b)?(.*)$/is;
const FILLER =
  /^(?:[这那][一两几]?[个点条些件次]?(?:事情?|规矩|要求)?|我说的话?|刚才说的|就行|就好|[哦啊吧呀哈了])+$|^(?:this|that|it)(?: one| please)?$/i;
const QUESTION_END = /[吗么？?]\s*$/;

const CUE =
  /以后|今后|往后|下次|每次|一律|统一用|都要|都用|不要再|别再|不许|我(?:更|不)?喜欢|我习惯|默认用|\b(?:from now on|going forward|in (?:the )?future|next time|always|never|i prefer|stop using)\b/i;
const CORRECTION = /不对|错了|不是|不要|别再|不许|改成|改用|应该是|\b(?:wrong|instead|never|stop|don['’]t|do not)\b/i;
const MENTIONS_ASK = /记住|remember/i;
const COMPLAINT = /[？?]$|为什么|怎么回事|怎么老是|怎么总是|什么原因|研究清楚了吗|[吗么]\s*[。！!]?$/;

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
export function rememberAsk(brief: string): RememberAsk {
  const asks = outwardSentences(brief)
    .filter((sentence) => !QUESTION_END.test(sentence))
    .flatMap((sentence) => (ASK.exec(sentence) ?? ASK_EN.exec(sentence))?.[1] ?? [])
    .map(cleanText);
  const texts = asks.filter((text) => characterCount(text) >= AUTO_MEMORY_MIN_CHARS && !FILLER.test(text));
  return { asked: asks.length > 0, texts };
}

/** The sentences that read as a standing preference or correction. A complaint or a question is no instruction. */
export function cueSentences(brief: string): CueSentence[] {
  return outwardSentences(brief)
    .filter((sentence) => CUE.test(sentence) && !MENTIONS_ASK.test(sentence) && !COMPLAINT.test(sentence))
    .map((sentence) => ({
      text: cleanText(sentence),
      reason: CORRECTION.test(sentence) ? "correction" : "preference",
    }));
}
