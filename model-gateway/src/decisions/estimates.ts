/*
 * Estimates a decision's input tokens from its text plus a flat count for each media part, and
 * prices token counts in dollars, with cached tokens at a rate of their own.
 */
import { clamp, estimateTextTokens } from "../spending/cost.ts";
import type { DecisionRequest } from "./decision.ts";
import { canonicalDecisionQuestions } from "./questions.ts";

export const GEMINI_DECISION_USD_PER_M_IN = 0.1;
/** Whatever its size. */
const MEDIA_PART_TOKENS = 258;

export function estimateDecisionInputTokens(
  { system = "", questions, input }: DecisionRequest,
  chars_per_token = 4,
): number {
  const tokensIn = (text: string): number => estimateTextTokens(text, chars_per_token);
  // Counted in canonical form, so the order of the questions doesn't change the estimate.
  const asked = tokensIn(system) + tokensIn(JSON.stringify(canonicalDecisionQuestions(questions)));
  const total = input.reduce(
    (sum, part) => sum + (part.type === "text" ? tokensIn(part.text) : MEDIA_PART_TOKENS),
    asked,
  );
  return Math.max(1, total);
}

/** A decision's output is free. */
export function estimateDecisionCostUsd(call: {
  inTokens: number;
  cachedTokens?: number;
  inPerM?: number;
  cachedPerM?: number;
}): number {
  const { inPerM = GEMINI_DECISION_USD_PER_M_IN, cachedPerM = inPerM } = call;
  const input = Math.max(0, call.inTokens);
  // Cached tokens are a part of the input, so 1,500 cached of 1,000 in counts as 1,000.
  const cached = clamp(call.cachedTokens ?? 0, 0, input);
  return ((input - cached) * inPerM + cached * cachedPerM) / 1_000_000;
}
