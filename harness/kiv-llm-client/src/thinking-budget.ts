import { type Model, offeredLevel, type ThinkingLevel } from "./model.ts";
import type { CallOptions } from "./protocol.ts";

const BUDGETS: Readonly<Record<ThinkingLevel, number>> = {
  off: 0,
  minimal: 1024,
  low: 2048,
  medium: 8192,
  high: 16_384,
  xhigh: 24_576,
  max: 32_000,
};
/** The provider takes no smaller one. */
const LEAST_BUDGET = 1024;

export function outputCap(model: Model, { maxTokens = model.maxTokens }: CallOptions): number {
  return Math.min(maxTokens, model.maxTokens);
}

/**
 * The tokens that a call may think with, when it thinks under a budget ("manual thinking"). Half of the output cap is
 * left to the answer.
 */
export function thinkingBudget(model: Model, options: CallOptions): number | undefined {
  const level = offeredLevel(model, options.reasoning);
  if (level === undefined || model.compat?.adaptiveThinking || options.forcedTool !== undefined) return undefined;
  const budget = Math.min(
    options.thinkingBudgets?.[level] ?? BUDGETS[level],
    Math.floor(outputCap(model, options) / 2),
  );
  return budget >= LEAST_BUDGET ? budget : undefined;
}
