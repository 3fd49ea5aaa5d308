/*
 * Reads a model's loosely shaped answer into one `DecisionAnswer` for each question, in the
 * questions' order. `extractRawAnswerMap` finds the rows by id, and `readAnswers` passes each to
 * the reader for its kind. Weights needn't add up to 1, as `normalizeProbs` scales them; scores
 * and confidences are clamped to their ranges.
 */
import type { JsonObject } from "@plenvaro/contracts";
import { isJsonObject } from "@quorvane-ai/kiv-util-values";
import { GatewayError } from "../errors.ts";
import { clamp } from "../spending/cost.ts";
import { numberOf, objectOf, objectsOf, stringOf } from "../wire/answer-fields.ts";
import type { ChoiceQuestion, DecisionAnswer, DecisionQuestion, ScoreQuestion } from "./decision.ts";
import { scoreCriteriaOf } from "./questions.ts";

type Reported = Record<string, unknown>;

/** The rows of an answer by question id. They come as a list or as an object, under one of three names. */
export function extractRawAnswerMap(answer: unknown): Map<string, JsonObject> {
  const { answers, decisions, results } = objectOf(answer);
  const source = answers ?? decisions ?? results;
  if (Array.isArray(source)) {
    // Rows without an id are dropped. Of two rows with the same id, the later wins.
    return new Map(objectsOf(source).flatMap((row) => (stringOf(row.id) ? [[stringOf(row.id), row] as const] : [])));
  }
  const members = Object.entries(objectOf(source));
  // The member's name is the key and fills in a missing `id`; an `id` inside the row doesn't
  // change the key.
  return new Map(members.flatMap(([id, row]) => (isJsonObject(row) ? [[id, { id, ...row }] as const] : [])));
}

/** Fails when a question went unanswered: its default, a yes-probability of 0.5, would be read as a yes. */
export function readAnswers(questions: readonly DecisionQuestion[], answer: unknown): DecisionAnswer[] {
  const rows = extractRawAnswerMap(answer);
  return questions.map((question) => {
    const { id } = question;
    const row = rows.get(id);
    if (!row)
      throw new GatewayError("provider_error", "the model left a decision question unanswered", { question: id });
    const reported = objectOf(row.probs ?? row.probabilities);
    if (question.kind === "choice") return choiceAnswer(question, row, reported);
    if (question.kind === "score") return scoreAnswer(question, row, reported);
    const yes = noulYesProb(row, reported);
    return { id, yes, probs: { yes, no: 1 - yes }, confidence: Math.max(yes, 1 - yes) };
  });
}

function choiceAnswer({ id, options }: ChoiceQuestion, row: JsonObject, reported: Reported): DecisionAnswer {
  // The match is exact, so a choice in other letter case or outside the options counts as none.
  const named = options.find((option) => option === row.choice);
  // Weights of 0 don't count as weighed, since they say nothing about the order of the options.
  const weighed = options.some((option) => weightOf(reported[option]));
  const confidence = numberOf(row.confidence);
  // With a bare choice and confidence, `probs` is left out and not made up.
  if (named !== undefined && !weighed && confidence !== undefined) {
    return { id, choice: named, confidence: clamp(confidence, 0, 1) };
  }
  const probs = normalizeProbs(reported, options, named);
  // Nothing usable was reported: `probs` is even over the options, and no choice is claimed.
  if (named === undefined && !weighed) return { id, probs };
  // A named choice holds even if another option weighs more. Otherwise the heaviest wins and a tie
  // goes to the earlier option: weights of 2 and 6 become 0.25 and 0.75, so the second is chosen
  // with confidence 0.75.
  const choice = named ?? options.reduce((best, option) => ((probs[option] ?? 0) > (probs[best] ?? 0) ? option : best));
  return { id, choice, probs, confidence: probs[choice] };
}

/** Without a score of its own, the answer's score is the mean of its probabilities. */
function scoreAnswer(question: ScoreQuestion, row: JsonObject, reported: Reported): DecisionAnswer {
  const { id, min, max, levels = [] } = question;
  // Levels are spread evenly from `min` to `max`: of three levels over 0 to 10, the middle one is
  // 5. The divisor of at least 1 keeps a single level from giving 0 / 0; it gets `min`.
  const valueOf = (key: string, isLevel: boolean): number =>
    isLevel ? min + ((max - min) * levels.indexOf(key)) / Math.max(1, levels.length - 1) : Number(key);
  const criteria = Object.entries(scoreCriteriaOf(question));
  const keys = criteria.map(([key]) => key);
  const probs = keys.some((key) => weightOf(reported[key])) ? normalizeProbs(reported, keys) : undefined;
  // For keys "1" and "5" with weights 1 and 3, the mean is 0.25 * 1 + 0.75 * 5 = 4. A key is
  // placed as a level only if it equals its label and is among `levels`; otherwise it is read as a
  // number.
  const mean =
    probs &&
    criteria.reduce(
      (sum, [key, label]) => sum + (probs[key] ?? 0) * valueOf(key, key === label && levels.includes(key)),
      0,
    );
  const level = stringOf(row.score);
  // A number goes first, then a level's name, then the mean. If none is there, the answer has no
  // `score`.
  const score = numberOf(row.score) ?? (levels.includes(level) ? valueOf(level, true) : mean);
  const confidence = numberOf(row.confidence);
  return {
    id,
    ...(score !== undefined && { score: clamp(score, min, max) }),
    ...(probs && { probs }),
    ...(confidence !== undefined && { confidence: clamp(confidence, 0, 1) }),
  };
}

/** Probabilities over exactly these keys that add up to 1. */
export function normalizeProbs(
  values: Reported | undefined,
  keys: readonly string[],
  fallbackKey?: string,
): Record<string, number> {
  const weight = (key: string): number => weightOf(values?.[key]) ?? 0;
  const sum = keys.reduce((total, key) => total + weight(key), 0);
  const hasFallback = fallbackKey !== undefined && keys.includes(fallbackKey);
  const probabilityOf = (key: string): number => {
    if (sum > 0) return weight(key) / sum;
    // Without any positive weight the fallback key gets 1 and the others 0. With no valid
    // fallback, four keys get 0.25 each.
    return hasFallback ? Number(key === fallbackKey) : 1 / keys.length;
  };
  return Object.fromEntries(keys.map((key) => [key, probabilityOf(key)]));
}

export function noulYesProb(answer: Reported = {}, probs: Reported = {}): number {
  // The order matters: numbers in the row go before `probs`, and a worded verdict comes after
  // both. The clamp also catches values out of range, such as 1.4.
  return clamp(numberOf(answer.yes) ?? numberOf(answer.noul) ?? yesInProbs(probs) ?? yesInVerdict(answer) ?? 0.5, 0, 1);
}

function yesInProbs(probs: Reported): number | undefined {
  let yes: number | undefined;
  let no: number | undefined;
  for (const [key, value] of Object.entries(probs)) {
    const word = key.trim().toLowerCase();
    // An unusable value leaves an earlier one standing; of several usable spellings, the last
    // counts.
    if (["yes", "true", "1"].includes(word)) yes = weightOf(value) ?? yes;
    if (["no", "false", "0"].includes(word)) no = weightOf(value) ?? no;
  }
  // Both sides are scaled to each other: yes 3 and no 1 give 0.75.
  if (yes !== undefined && no !== undefined && yes + no > 0) return yes / (yes + no);
  // A lone no of 0.2 gives a yes of 0.8. One above 1 goes negative here, and `noulYesProb` clamps
  // it to 0.
  return yes ?? (no === undefined ? undefined : 1 - no);
}

/** Chat models that are asked for `yes` as a number often give a verdict there instead. */
function yesInVerdict({ noul, yes, confidence }: Reported): number | undefined {
  // The confidence belongs to the verdict, not to yes: "no" with 0.9 gives 0.1. A missing
  // confidence counts as full.
  const sure = clamp(numberOf(confidence) ?? 1, 0, 1);
  const verdict = noul ?? yes;
  const word = typeof verdict === "boolean" ? String(verdict) : stringOf(verdict).trim().toLowerCase();
  if (word === "yes" || word === "true") return sure;
  return word === "no" || word === "false" ? 1 - sure : undefined;
}

function weightOf(value: unknown): number | undefined {
  const weight = numberOf(value);
  // Negative weights are discarded, as they would distort the sum that the others are divided by.
  // Zero is kept.
  return weight !== undefined && weight >= 0 ? weight : undefined;
}
