/*
 * Sorts out answers that carry no knowledge, in two ways. NOTHING has to cover the whole answer,
 * while PUTS_OFF is tried on one sentence at a time and may match just a part of it.
 */
import { anyOf, outwardSentences } from "@plenvaro/contracts/text";

/**
 * Anchored at both ends: "none." matches, "none of them shrink" doesn't.
 */
const NOTHING =
  /^(?:n\/?a|none|unknown|null|no (?:information|answer|data)|not (?:mentioned|specified|stated|provided|available|given|found)|无|没有|没提到?|未提及|未说明|未提供|未找到|不清楚|不知道|不详|暂无(?:信息)?|情報なし|不明|keine angabe|non précisé|no especificado|non specificato|não informado)[\s.。!！]*$/i;
/** Says only that an answer will come, or thanks for the question. */
const PUTS_OFF = anyOf(
  /\b(?:i|we)(?:['’]ll| will| need to| have to|['’]m going to|['’]re going to)? (?:\w{1,12} )?(?:check|look into|get back|follow up|find out|ask|confirm|forward|pass|investigate|let you know|be in touch|come back to you)\b/,
  /\b(?:not (?:mentioned|stated|specified|listed)|does(?:n['’]t| not) (?:mention|say|state|specify))\b/,
  /^(?:hi|hello|hey|dear|thanks|thank you|sorry|we apologi[sz]e|i apologi[sz]e|best|kind regards|regards|let me check)\b/,
  /(?:确认|核实|查)一?下|(?:稍后|尽快|之后|再)(?:给您|给你|跟您|跟你)?(?:回复|答复|联系)|^(?:您好|你好|谢谢|感谢|抱歉|不好意思|(?:好的，)?(?:请)?稍等)|(?:没有?|未)(?:提到|提及|说明|写明)/,
  /確認(?:いたし|し)ます|折り返し|少々お待ち|^(?:お問い合わせ|ご連絡).{0,12}ありがとう|^お世話に/,
  /\b(?:wir|ich) (?:prüfe|kläre|melde|leite)n?\b|^(?:hallo|guten tag|danke|vielen dank|entschuldigung|mit freundlichen)\b/,
  /\b(?:je|nous) (?:vérifi|revien|transmet|renseign)\w{0,6}\b|^(?:bonjour|merci|désolé|cordialement)/,
  /\b(?:consultaré|consultaremos|verificaremos|le responderemos|verificheremo|le faremo sapere|vamos verificar|vou verificar|retornaremos)\b|^(?:hola|gracias|saludos|ciao|buongiorno|grazie|olá|obrigad[oa])\b/,
);

/** Whether an answer holds nothing to learn. A plain "Yes." does. */
export function isNoInformation(answer: string): boolean {
  const sentences = outwardSentences(answer);
  // One sentence that PUTS_OFF misses is enough to keep the answer: "we will check" alone is
  // dropped, but not with "returns take 30 days" as a second sentence. With no sentences at all,
  // `every` is true, so such an answer counts as empty too.
  return NOTHING.test(answer.trim()) || sentences.every((sentence) => PUTS_OFF.test(sentence));
}
