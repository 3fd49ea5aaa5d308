/*
 * Checks decision requests and puts their questions into the forms that are sent to a model.
 * Validation throws at the first fault it meets. The canonical form and the score criteria check
 * nothing themselves, so they rely on its having run first, for example on a score's min being
 * below its max.
 */
import { GatewayError } from "../errors.ts";
import type { DecisionPart, DecisionQuestion, DecisionRequest, ScoreQuestion } from "./decision.ts";

export const MAX_CHOICE_OPTIONS = 64;
const MOST_LISTED_SCORES = 21;

export function validateDecisionRequest({ input, questions }: DecisionRequest): void {
  if (input.length === 0 || questions.length === 0) {
    throw new GatewayError("invalid_input", "a decision needs input and at least one question");
  }
  if (!input.every(hasContent)) throw new GatewayError("invalid_input", "a media part needs its data or a ref");
  const ids = new Set<string>();
  for (const question of questions) {
    // Ids have to differ because score criteria are keyed by them, and a repeated id would
    // overwrite the earlier entry.
    const fault = ids.has(question.id) ? "has the id of another" : faultOf(question);
    if (fault) throw new GatewayError("invalid_input", `a decision question ${fault}`, { question: question.id });
    ids.add(question.id);
  }
}

function hasContent(part: DecisionPart): boolean {
  return part.type === "text" || Boolean(part.data ?? (part.dataBase64 || part.ref));
}

function faultOf(question: DecisionQuestion): string | undefined {
  if (!question.id.trim() || !question.prompt.trim()) return "needs an id and a prompt";
  if (question.kind === "score") {
    // One test covers both ends: NaN or an infinity in either leaves the span not finite, and
    // equal ends give 0.
    const span = question.max - question.min;
    return Number.isFinite(span) && span > 0 ? undefined : "needs a min below its max";
  }
  if (question.kind !== "choice") return undefined;
  const { options } = question;
  if (options.length === 0 || options.length > MAX_CHOICE_OPTIONS) return `needs 1 to ${MAX_CHOICE_OPTIONS} options`;
  // The set drops repeats, so ["a", "b", "a"] has size 2 against a length of 3.
  return options.includes("") || new Set(options).size < options.length ? "has an empty or repeated option" : undefined;
}

/** The same for the same questions in any order, so that they are sent and cached alike. */
export function canonicalDecisionQuestions(questions: readonly DecisionQuestion[]): DecisionQuestion[] {
  // `toSorted` copies, so the request keeps its own order, which the result's answers must follow.
  return questions.toSorted((a, b) => a.id.localeCompare(b.id)).map(canonicalQuestion);
}

/**
 * Rebuilds the question with its fields in a fixed order, since `JSON.stringify` writes them as
 * they were added. Options keep the caller's order; only their descriptions are sorted.
 */
function canonicalQuestion(question: DecisionQuestion): DecisionQuestion {
  const { id, prompt, instructions } = question;
  const tail = instructions === undefined ? {} : { instructions };
  if (question.kind === "choice") {
    const described = question.optionDescriptions && { optionDescriptions: sortedRecord(question.optionDescriptions) };
    return { id, kind: "choice", prompt, options: [...question.options], ...described, ...tail };
  }
  if (question.kind !== "score") return { id, kind: "noul", prompt, ...tail };
  const { min, max, levels } = question;
  return { id, kind: "score", prompt, min, max, ...(levels && { levels: [...levels] }), ...tail };
}

function sortedRecord(record: Record<string, string>): Record<string, string> {
  return Object.fromEntries(Object.entries(record).sort(([a], [b]) => (a < b ? -1 : 1)));
}

/** The values that a model may give for a score, each with its label. */
export function scoreCriteriaOf({ min, max, levels = [] }: ScoreQuestion): Record<string, string> {
  const steps = Number.isInteger(min) && Number.isInteger(max) ? max - min + 1 : undefined;
  if (levels.length > 0) {
    // Levels run from min upwards when there is one for each whole score: 0 to 2 with bad, fair,
    // good gives {"0": "bad", "1": "fair", "2": "good"}. With any other count, each level is its
    // own key.
    return Object.fromEntries(levels.map((level, index) => [steps === levels.length ? min + index : level, level]));
  }
  const listed = steps !== undefined && steps <= MOST_LISTED_SCORES;
  // A scale of 0 to 20 has 21 steps and is listed in full, while 0 to 100, or one with a
  // fractional end, gives only its two ends.
  const values = listed ? Array.from({ length: steps }, (_, index) => min + index) : [min, max];
  return Object.fromEntries(values.map((value) => [value, String(value)]));
}
