import { outwardSentences } from "@plenvaro/contracts/text";
import { coveredShare, jaccard, ngramSet } from "../ngrams.ts";
import {
  AUTO_MEMORY_MIN_CHARS,
  AUTO_MEMORY_SIMILAR,
  characterCount,
  cleanText,
  normalizeMemoryText,
} from "./wording.ts";

/** A comma between digits belongs to the number. */
const CLAUSE = /[。；;！!？?，\n]|(?<!\d),|,(?!\d)|\.(?=\s|$)/;
const COVERAGE_WINDOW_RE =
  /(?:覆盖|统计|涵盖|回看|范围).{0,8}(?:[近前去]\s?[\d一两二三四五六七十]+\s?个?(?:小时|天|周|月)|[上本][周月])|\bcover\w* (?:the )?(?:last|past|previous)\b/i;
const WEEKDAY_CLOCK_RE =
  /(?:周|星期|礼拜)[一二三四五六日天].{0,6}(?:\d{1,2}[:：]\d{2}|[\d一两二三四五六七八九十]{1,3}\s?点)|\b(?:mon|tues|wednes|thurs|fri|satur|sun)days?\b.{0,12}\d(?::\d{2}|\s?[ap]m\b)/i;
const NEGATIVE_EXISTENCE_RE = /没有|不存在|不支持|不提供|不含|暂无|\b(?:no|not|without)\b|n['’]t\b/i;
const POSITIVE_EXISTENCE_RE = /有|存在|支持|提供|包含|\b(?:has|have|there (?:is|are)|supports?|offers?|includes?)\b/i;
const NUMERIC_UNIT_RE =
  /(?<![\d.,])(\d+(?:,\d{3})*(?:\.\d+)?)\s?(个工作日|个月|小时|分钟|美元|欧元|[天周年元折次条封件个字%]|(?:day|hour|minute|week|month|year|word|dollar)(?=s?\b)|(?:usd|eur|kg|cm)\b)/gi;
const REMOVE_CUE = /删掉|删除|删了|去掉|取消|不用再|不要了|不再|忘掉|作废|\b(?:remove|delete|drop|forget|no longer)\b/i;
const MESSAGE_RULE =
  /(?:邮件|来信|消息|发来的|通知).{0,30}(?:归档|转给|交给|忽略|不用[回管]|标记?[为成]|移到|放进)|\b(?:e-?mails?|messages?) from\b/i;

/** The clauses that are long enough to say something. */
export function clausesOf(text: string): string[] {
  return text
    .split(CLAUSE)
    .map(cleanText)
    .filter((clause) => characterCount(normalizeMemoryText(clause)) >= AUTO_MEMORY_MIN_CHARS);
}

/** Whether the new text contradicts the old clause. */
export function clausesConflict(oldClause: string, newText: string): boolean {
  const oldTokens = ngramSet(oldClause);
  return clausesOf(newText).some((clause) => {
    if ([COVERAGE_WINDOW_RE, WEEKDAY_CLOCK_RE].some((form) => form.test(oldClause) && form.test(clause))) return true;
    const share = coveredShare(clause, oldTokens);
    return (
      (share >= 0.2 && existenceOf(oldClause) * existenceOf(clause) < 0) ||
      (share >= 0.35 && amountsDiffer(oldClause, clause))
    );
  });
}

/** The clauses of an entry that its replacement neither keeps nor updates, and whose removal nobody asked for. */
export function droppedClauses(oldText: string, newText: string, brief: string, replaces = ""): string[] {
  const removals = outwardSentences(brief)
    .filter((sentence) => REMOVE_CUE.test(sentence))
    .map(ngramSet);
  const kept = normalizeMemoryText(newText);
  const newTokens = ngramSet(newText);
  const replaced = normalizeMemoryText(replaces);
  const isAccountedFor = (clause: string): boolean =>
    kept.includes(normalizeMemoryText(clause)) ||
    (replaced.length >= 2 && normalizeMemoryText(clause).includes(replaced)) ||
    clausesConflict(clause, newText) ||
    coveredShare(clause, newTokens) >= 0.6 ||
    removals.some((removal) => coveredShare(clause, removal) >= 0.3);
  return clausesOf(oldText).filter((clause) => !isAccountedFor(clause));
}

/** Whether a message rule already holds the candidate. `ruleSentences` are the person's words that became rules. */
export function ruleCovers(
  { text, asked }: { text: string; asked: boolean },
  ruleSentences: readonly string[],
): boolean {
  const candidate = normalizeMemoryText(text);
  if (asked || candidate === "") return false;
  const saysTheSame = (sentence: string): boolean => {
    const form = normalizeMemoryText(sentence);
    return (
      form.includes(candidate) ||
      (form !== "" && candidate.includes(form)) ||
      jaccard(sentence, text) >= AUTO_MEMORY_SIMILAR
    );
  };
  return ruleSentences.some((said) => {
    const sentences = outwardSentences(said).map(cleanText).filter(Boolean);
    // Of several sentences only one may have become the rule, and the others are still worth remembering.
    return sentences.some(saysTheSame) && (sentences.length === 1 || MESSAGE_RULE.test(text));
  });
}

/** -1 when the clause says that something is absent, 1 when present, 0 when neither. */
function existenceOf(clause: string): number {
  return NEGATIVE_EXISTENCE_RE.test(clause) ? -1 : Number(POSITIVE_EXISTENCE_RE.test(clause));
}

function amountsDiffer(oldClause: string, newClause: string): boolean {
  const newAmounts = amountsOf(newClause);
  return amountsOf(oldClause).some((old) =>
    newAmounts.some(({ unit, value }) => unit === old.unit && value !== old.value),
  );
}

function amountsOf(clause: string): { value: number; unit: string }[] {
  return [...clause.normalize("NFKC").matchAll(NUMERIC_UNIT_RE)].map(([, number = "", unit = ""]) => ({
    value: Number(number.replaceAll(",", "")),
    unit: unit.toLowerCase(),
  }));
}
