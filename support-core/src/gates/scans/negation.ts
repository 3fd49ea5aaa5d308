import { anyOf } from "@plenvaro/contracts/text";
import type { Language } from "../../chat/language.ts";
import { foldText } from "../../text/folded-text.ts";

const NEGATION_WINDOW_CHARS = 60;

const CLAUSE_SEPARATOR_RE =
  /[,;:.!?…，；：。！？、\n]|\b(?:but|however|instead|aber|sondern|jedoch|mais|pero|sino|sin embargo|ma|mas|porem)\b|但是?|不过|而是|却|しかし|ですが/giu;

/** The two languages understand each other's phrases, and so do their patterns. */
const IBERIAN = anyOf(
  /\bno (?:les?|te|los?|las?|nos|podemos|puedo|podremos|vamos|es posible|hay|ofrecemos|aceptamos|reembols\w{1,8})\b/,
  /\bnao(?! so)\b|\b(?:nunca|jamas|ningun\w?|nenhum\w?|tampoco|imposible|impossivel)\b/,
);

/**
 * One language's words only deny in that language: the "no" of "no prazo de 5 dias" is Portuguese for "within". Words
 * like "without" are missing on purpose, since "without any fuss we refund you" promises.
 */
const NEGATION_CUES: Readonly<Record<Language, RegExp>> = {
  en: anyOf(
    /\b(?:not(?! only)|never|cannot|unable|neither|nor|declined?|refuse)\b|n't\b/,
    /\bno (?:refunds?|compensation|longer|discounts?|returns?|replacements?|credits?|money|vouchers?|way)\b/,
  ),
  zh: /不(?:能|会|會|可|支持|提供|接受|予|给|給|退|[赔賠]|得|要|再|允许|同意|承诺|承担|负责|包|办理)|没(?:有?办法|法|有(?!问题|关系))|无法|無法|拒绝|拒絕/,
  ja: /(?<!申し訳(?:あり|ござい))ません|(?:し|でき|られ|いたしか)(?:ない|かね)|できず|不可/,
  de: /\b(?:nicht(?! nur)|kein\w{0,3}(?! problem)|niemals|nie)\b/,
  fr: /\b(?:pas|jamais|aucune?|impossible)\b|\bne (?:pouvons|peux|peut|sommes|serons)\b/,
  es: IBERIAN,
  it: /\bnon(?! solo)\b|\b(?:nessun\w?|neppure|impossibile)\b/,
  pt: IBERIAN,
};

/** The clause up to and including a match: what stands after it denies nothing. */
export function clauseWindow(text: string, matchStart: number, matchText: string): string {
  const region = text.slice(Math.max(0, matchStart - NEGATION_WINDOW_CHARS), matchStart + matchText.length);
  return region.split(CLAUSE_SEPARATOR_RE).at(-1) ?? region;
}

export function isNegatedClause(window: string, languages: readonly Language[]): boolean {
  const words = foldText(window);
  return languages.some((language) => NEGATION_CUES[language].test(words));
}
