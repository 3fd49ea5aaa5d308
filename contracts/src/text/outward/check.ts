import type { OutwardCheck, OutwardHit } from "../../outward-check.ts";
import { cutText } from "../cut-text.ts";
import { recordOf, recordsOf, textOf } from "../lenient.ts";
import { outwardSentences } from "../sentences.ts";
import { COMMITMENT_MESSAGE_HEAD, commitmentFinder } from "./commitments.ts";
import { duplicateFinder } from "./duplicates.ts";
import { type InternalItem, leakFinder } from "./leaks.ts";

export interface OutwardTextOptions {
  /** What the recipient must not read. A bare text counts as a tag. */
  internal?: readonly (InternalItem | string)[] | undefined;
  /** Texts that may be said openly: what stands in one of them is no leak. */
  public?: readonly string[] | undefined;
  /**
   * The keys of `commitmentKnown`. With an empty list every promise is a hit. Without one, promises are not judged,
   * since nothing says what the user agreed to.
   */
  commitment_known?: readonly string[] | undefined;
  /** False where the caller looks for duplicates itself. */
  duplicates?: boolean | undefined;
}

export interface OutwardTextResult {
  ok: boolean;
  hits: OutwardHit[];
}

const LONGEST_QUOTED_SENTENCE = 160;

/** Looks for leaks, unsupported promises and repeated sentences in a draft. The hits are in text order. */
export function checkOutwardText(text: string, options: OutwardTextOptions = {}): OutwardTextResult {
  const { internal, public: publicTexts, commitment_known: known, duplicates } = recordOf(options);
  const finders = [leakFinder(text, internal, publicTexts)];
  if (Array.isArray(known)) finders.push(commitmentFinder(known));
  if (duplicates !== false) finders.push(duplicateFinder());
  const hits = outwardSentences(text).flatMap((sentence) => finders.flatMap((find) => find(sentence)));
  return { ok: hits.length === 0, hits };
}

/** The result as it is stored on a card. */
export function outwardCheckResult(
  result: OutwardTextResult,
  at: string,
  options: { regenerated?: boolean | undefined } = {},
): OutwardCheck {
  return { status: result.ok ? "clean" : "flagged", hits: result.hits, at, regenerated: options.regenerated === true };
}

/** One instruction for each hit, with which a model can mend its draft. */
export function outwardProblems(check: { hits: readonly OutwardHit[] }): string[] {
  return recordsOf(recordOf(check).hits).map(({ kind, sentence, quote, message }) => {
    return `「${cutText(textOf(sentence ?? quote), LONGEST_QUOTED_SENTENCE)}」${instruction(kind, textOf(message))}`;
  });
}

function instruction(kind: unknown, message: string): string {
  if (kind === "duplicate") return "写了两遍：只留一次";
  if (kind !== "commitment")
    return `${message}。删掉或改写这句：不要提到对方被分类、打标签、打分或测试，也不要换个说法暗示`;
  const [promised = ""] = message.replace(COMMITMENT_MESSAGE_HEAD, "").split("，", 1);
  return `替用户答应了他没答应过的事（${promised}）：改成复述对方的要求 + 「我们确认后回复」，不写 can / will / accept`;
}
