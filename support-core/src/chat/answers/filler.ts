import { anyOf } from "@plenvaro/contracts/text";
import { scanPolicySensitiveText } from "../../packs/rules/policy-scan.ts";
import { chatNumbers } from "./numbers.ts";

const QUESTION = /[?？؟]\s*$/;
const CHINESE = /[\u4e00-\u9fff]/g;
const LATIN_WORD = /\p{Script=Latin}[\p{Script=Latin}\p{M}'’-]*/gu;
const OTHER_SCRIPT = /[\p{L}--[\p{Script=Latin}\p{Script=Han}]]/v;
const FEW_CHARACTERS = 6;
const FEW_WORDS = 3;
const FREE = /\bfree\b(?! to\b)|免费|包邮|無料|\b(?:kostenlos|gratuit|gr[aá]tis|senza costi)/i;
const COURTESY = anyOf(
  /^(?:thanks|thank you|you['’]re welcome|happy to help|glad to help|anything else|let me know)/,
  /^(?:(?:please )?feel free to|if you have (?:any )?(?:other |further |more )?questions|have a (?:great|nice|lovely)|i? ?hope (?:this|that|it) helps)/,
  /^(?:好的|不客气|还有别的|有其他|还有什么)/,
  /^(?:(?:vielen |herzlichen )?dank|danke|gern geschehen|merci|je vous en prie|avec plaisir)(?![a-zà-ÿ])/,
  /^(?:(?:muchas |mil )?gracias|de nada|(?:molte |tante )?grazie|prego|(?:muito )?obrigad[oa])(?![a-zà-ÿ])/,
);
/** Whole sentences in the scripts of which any other sentence counts as a statement. */
const THANKS_ELSEWHERE =
  /^(?:(?:お問い合わせ|ご連絡|ご質問)?(?:を?いただき)?[、,]?(?:誠に|大変)?ありがとうございます|よろしくお願い(?:いた)?します|こんにちは|감사합니다|спасибо(?: за [а-я ]{2,30})?)[。.！!]*$/i;
const CLAUSE_MARK = /[,，、:：—–…]|\s-\s/;
/** Follows a statement without asking about it: "We ship everywhere for free, anything else?" */
const TAG_QUESTION = anyOf(
  /[,，—–]\s?(?:anything else|ok(?:ay)?|all right|right|does that help|is that (?:ok(?:ay)?|all right))[^,，—–?？]{0,40}[?？]\s*$/,
  /[,，—–]\s?(?:还有别的|还有其他|有其他|还有什么|可以吗|好吗|行吗|对吗)[^,，—–?？]{0,20}[?？]\s*$/,
);

/** What a sentence states, and so needs a source for. Nothing for a question and for a few polite words. */
export function statementIn(sentence: string): string {
  const stated = sentence.replace(TAG_QUESTION, "").trim();
  if (chatNumbers(stated).size > 0) return stated;
  if (QUESTION.test(stated) || THANKS_ELSEWHERE.test(stated)) return "";
  if (OTHER_SCRIPT.test(stated)) return stated;
  const rest = afterCourtesy(stated);
  const characters = rest.match(CHINESE)?.length ?? 0;
  const isShort = characters > 0 ? characters <= FEW_CHARACTERS : (rest.match(LATIN_WORD)?.length ?? 0) <= FEW_WORDS;
  return isShort && !promises(rest) ? "" : rest;
}

export function isFiller(sentence: string): boolean {
  return statementIn(sentence) === "";
}

/** "Free shipping worldwide!" is short, and customers hold the shop to it all the same. */
function promises(sentence: string): boolean {
  return FREE.test(sentence) || scanPolicySensitiveText(sentence).policy_sensitive;
}

/** "Thanks for waiting, we ship everywhere for free" goes on to promise something. */
function afterCourtesy(sentence: string): string {
  let rest = sentence;
  while (COURTESY.test(rest)) {
    const mark = CLAUSE_MARK.exec(rest);
    rest = mark ? rest.slice(mark.index + mark[0].length).trimStart() : "";
  }
  return rest;
}
