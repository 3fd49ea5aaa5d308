/*
 * Decides whether a model's parsed answer may go out without a person, by collecting reasons
 * against it: a single one holds it back. Each source is first read into its numbers and tokens.
 * Each sentence is then judged against them, and those with content that pass are judged again
 * against the sources that aren't stale. Checks on the answer as a whole follow, such as its self
 * rating, leftover refs, personal data and promised times. No check ends the scoring early, so the
 * reasons add up.
 */
import { cutText } from "@plenvaro/contracts/cut-text";
import type { ChatSource } from "../chat-source.ts";
import { statementIn } from "./filler.ts";
import { type LearnedHold, matchLearnedHold } from "./learned-holds.ts";
import { chatNumbers } from "./numbers.ts";
import type { AnswerSentence, ParsedChatAnswer } from "./parsing.ts";
import { hasPersonalInfo } from "./personal-info.ts";
import { hasTimePromise } from "./time-promise.ts";
import { chatTokens, coverageOf } from "./tokens.ts";

export interface AnswerSource extends ChatSource {
  kind: "order" | "knowledge";
  /** Of the order or the fact card. */
  id: string;
}

export interface SentenceVerdict {
  index: number;
  /** False for filler, which needs no source. */
  content: boolean;
  /**
   * True for filler too, and for a sentence that only stale sources back: that one shows up in the
   * score's reasons alone.
   */
  supported: boolean;
  /** The sentence's refs that exist. */
  cited: string[];
  /** Only where it isn't supported. */
  why?: string;
}

export interface AnswerToScore {
  answer: ParsedChatAnswer;
  sources: readonly AnswerSource[];
  /** What the customer asked. */
  turn_text: string;
  intent: string;
  /** What the customer wrote and their order holds: references in it may be repeated. */
  known_text?: string;
  holds: readonly LearnedHold[];
  /** What the scans of outgoing text found in the answer. */
  scan_hits: readonly string[];
}

export interface AnswerScore {
  /** Whether the answer may leave without a person. */
  confident: boolean;
  /** Why not, for people. */
  reasons: string[];
  sentences: SentenceVerdict[];
  /** The sources that the answer rests on. */
  used: AnswerSource[];
}

interface ReadSource {
  source: AnswerSource;
  numbers: ReadonlySet<string>;
  tokens: ReadonlySet<string>;
}

const MIN_SELF_RATING = 80;
const MIN_COVERAGE = 0.5;
const QUOTED_CHARS = 40;

export function scoreChatAutoAnswer(asked: AnswerToScore): AnswerScore {
  const { answer, turn_text, intent, known_text, holds, scan_hits } = asked;
  const sources = asked.sources.map(readSource);
  const fresh = sources.filter(({ source }) => source.stale !== true);
  const judged = answer.sentences.map((sentence, index) => judge(sentence, index, sources));
  const sentences = judged.map(({ verdict }) => verdict);
  // Holds a source once however many sentences rest on it: readSource passes the object on
  // uncopied, and a Set compares by identity. Refused sentences add what they cite as well.
  const used = [...new Set(judged.flatMap((one) => one.used))];
  const source_ids = used.filter(({ kind }) => kind !== "order").map(({ id }) => id);

  const reasons = sentences.flatMap(({ index, content, why }) => {
    const sentence = answer.sentences[index];
    if (!sentence || !content) return [];
    // A sentence that cites only a stale K1 finds no such ref among the fresh sources and fails
    // here. One without refs passes if the fresh ones hold its numbers and one of them covers
    // enough of its words.
    const isStale = why === undefined && !judge(sentence, index, fresh).verdict.supported;
    const because = isStale ? "只有过期、还没复核的资料能佐证" : why;
    return because === undefined ? [] : `「${cutText(sentence.text, QUOTED_CHARS)}」${because}`;
  });
  if (answer.self === undefined) reasons.push("AI 没说自己有多大把握");
  else if (answer.self < MIN_SELF_RATING)
    reasons.push(`AI 自己只有 ${answer.self} 分把握，到 ${MIN_SELF_RATING} 分才直接回`);
  // Filler counts as supported, so an answer of nothing else, or of no sentences, gives no reason
  // above.
  if (!sentences.some(({ content }) => content)) reasons.push("这一版没有答到实处");
  if (sources.some(({ source }) => holdsWord(answer.text, source.ref))) reasons.push("回信里还留着出处编号");
  if (scan_hits.length > 0) reasons.push(`回信里有要人点头的话（${scan_hits.join("、")}）`);
  if (hasPersonalInfo(answer.text, known_text)) reasons.push("回信里带着个人信息");
  if (hasTimePromise(answer.text)) reasons.push("回信里答应了时间");
  if (matchLearnedHold(holds, { turn_text, intent, source_ids })) reasons.push("类似的自动回复，你说过不该直接发");
  return { confident: reasons.length === 0, reasons, sentences, used };
}

function readSource(source: AnswerSource): ReadSource {
  return { source, numbers: chatNumbers(source.text), tokens: chatTokens(source.text) };
}

/**
 * The order counts: numbers come before the citation, so a cited sentence with a figure that its
 * source lacks is still refused. Only a sentence without refs is measured by its words.
 */
function judge(
  { text, cited: refs }: AnswerSentence,
  index: number,
  sources: readonly ReadSource[],
): { verdict: SentenceVerdict; used: AnswerSource[] } {
  const statement = statementIn(text);
  if (statement === "") return { verdict: { index, content: false, supported: true, cited: [] }, used: [] };

  const cited = sources.filter(({ source }) => refs.includes(source.ref));
  const found = refs.filter((ref) => cited.some(({ source }) => source.ref === ref));
  const used = cited.map(({ source }) => source);
  const verdict = { index, content: true, supported: true, cited: found };
  const refused = (why: string) => ({ verdict: { ...verdict, supported: false, why }, used });

  // A sentence that cites K1 for a price found only in K2 is refused. Without an existing ref,
  // each source may supply a number.
  const evidence = cited.length > 0 ? cited : sources;
  const stray = [...chatNumbers(statement)].find((number) => !evidence.some(({ numbers }) => numbers.has(number)));
  if (stray !== undefined) return refused(`数字 ${stray} 在出处里找不到`);
  if (cited.length > 0) return { verdict, used };
  if (refs.length > 0) return refused(`标的出处 ${refs.join("、")} 不存在`);

  const tokens = chatTokens(statement);
  // Each source is measured alone: of 4 tokens, one source must hold 2, and two sources with 1
  // each don't add up. A statement without tokens gets 0 and is refused.
  const covers = sources.map((one) => ({ source: one.source, share: coverageOf(tokens, one.tokens) }));
  const [best] = covers.sort((a, b) => b.share - a.share);
  if (!best || best.share < MIN_COVERAGE) return refused("这一句对不上任何出处");
  return { verdict, used: [best.source] };
}

/**
 * Compares whole words in their exact case: "K1" is found in "see K1." but not in "K12".
 */
function holdsWord(text: string, word: string): boolean {
  return text.split(/[^\p{L}\p{N}]+/u).includes(word);
}
